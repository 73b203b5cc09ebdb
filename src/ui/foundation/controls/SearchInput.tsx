import { Search, X } from 'lucide-react'
import type { ComponentProps, MouseEvent } from 'react'
import { cn } from './cn.ts'
import { Input } from './Input.tsx'

interface SearchInputProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange'> {
  value: string
  onChange: (text: string) => void
  containerClassName?: string | undefined
}

export function SearchInput({
  value,
  onChange,
  className,
  containerClassName,
  ...props
}: SearchInputProps) {
  function clear(event: MouseEvent<HTMLButtonElement>) {
    onChange('')
    // The button goes away; the person goes on typing.
    event.currentTarget.parentElement?.querySelector('input')?.focus()
  }
  return (
    <div className={cn('relative', containerClassName)}>
      <Search
        aria-hidden
        className="pointer-events-none absolute inset-y-0 left-2.5 my-auto size-3.5 text-text-3"
      />
      <Input
        value={value}
        onChange={(event) => onChange(event.target.value)}
        className={cn('pl-7.75', value && 'pr-8', className)}
        {...props}
      />
      {value && (
        <button
          type="button"
          aria-label="Clear search"
          title="Clear search"
          onClick={clear}
          className="absolute inset-y-0 right-2 my-auto flex size-4 items-center justify-center rounded-full text-text-3 hover:text-text"
        >
          <X aria-hidden className="size-3.5" />
        </button>
      )}
    </div>
  )
}

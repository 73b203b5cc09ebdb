/*
 * Draws a controlled search field with an icon and, once there is text, a button that clears it.
 * The text lives with the caller; the only state here is whether the field has the focus inside a
 * dialog.
 */
import { Search, X } from 'lucide-react'
import { type ComponentProps, type KeyboardEvent, type MouseEvent, useState } from 'react'
import { cn } from './cn.ts'
import { Input } from './Input.tsx'
import { useOpenLayer } from './layers.ts'
import { isComposing } from './openLayers.ts'

interface SearchInputProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange'> {
  value: string
  onChange: (text: string) => void
  containerClassName?: string | undefined
}

/** Escape empties it; only in an empty one, the key is for whatever is around it. */
export function SearchInput({
  value,
  onChange,
  onKeyDown,
  onFocus,
  onBlur,
  className,
  containerClassName,
  ...props
}: SearchInputProps) {
  // A dialog hears Escape before its fields do: there, the search lies above it.
  const [isUsedInDialog, setUsedInDialog] = useState(false)
  // Once the text is empty the condition is false, so the next Escape reaches the dialog itself.
  useOpenLayer(isUsedInDialog && value !== '', () => onChange(''))

  function answerKey(event: KeyboardEvent<HTMLInputElement>) {
    // During composition Escape belongs to the input method, so the text stays and the caller's
    // handler gets the key. That handler doesn't hear an Escape that clears.
    if (event.key === 'Escape' && value !== '' && !isComposing(event.nativeEvent)) {
      event.preventDefault()
      event.stopPropagation()
      onChange('')
    } else onKeyDown?.(event)
  }
  function clear(event: MouseEvent<HTMLButtonElement>) {
    // The input is looked up in the button's parent, so both must stay inside the same wrapper.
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
        onKeyDown={answerKey}
        onFocus={(event) => {
          // Found out at each focus, since only the drawn element knows what surrounds it.
          setUsedInDialog(event.target.closest('[role="dialog"]') !== null)
          onFocus?.(event)
        }}
        onBlur={(event) => {
          setUsedInDialog(false)
          onBlur?.(event)
        }}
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

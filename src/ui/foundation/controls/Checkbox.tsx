import { Check, Minus } from 'lucide-react'
import { Checkbox as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

/** For forms and lists; `checked="indeterminate"` shows the mixed state. */
export function Checkbox({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root
      className={cn(
        'peer group flex size-[15px] shrink-0 items-center justify-center rounded-[4px] border border-control bg-surface text-white disabled:cursor-not-allowed disabled:opacity-50',
        'aria-checked:border-fill aria-checked:bg-fill aria-[checked=mixed]:border-fill aria-[checked=mixed]:bg-fill',
        className,
      )}
      {...props}
    >
      <Primitive.Indicator>
        <Check aria-hidden className="size-3 stroke-3 group-aria-[checked=mixed]:hidden" />
        <Minus aria-hidden className="hidden size-3 stroke-3 group-aria-[checked=mixed]:block" />
      </Primitive.Indicator>
    </Primitive.Root>
  )
}

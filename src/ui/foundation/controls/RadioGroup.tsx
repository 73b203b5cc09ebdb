/*
 * Styles the Radix radio group and pairs each choice with its label. The group holds the chosen
 * value and moves between choices by arrow key; a `Radio` must therefore stand inside a
 * `RadioGroup`.
 */
import { RadioGroup as Primitive } from 'radix-ui'
import { type ComponentProps, useId } from 'react'
import { cn } from './cn.ts'

export function RadioGroup({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root className={cn('flex flex-col gap-1', className)} {...props} />
}

/** One choice, with its text beside it. */
export function Radio({ children, ...props }: ComponentProps<typeof Primitive.Item>) {
  // Unique for each instance, so a click on the text chooses this very item, even where two groups
  // offer the same value.
  const id = useId()
  return (
    <div className="flex items-start gap-2">
      <Primitive.Item
        id={id}
        // Beside the first line of its text.
        className="mt-1.5 flex size-[15px] shrink-0 items-center justify-center rounded-full border border-control bg-surface disabled:cursor-not-allowed disabled:opacity-50 aria-checked:border-fill aria-checked:bg-fill"
        {...props}
      >
        <Primitive.Indicator className="size-1.5 rounded-full bg-white forced-colors:bg-accent" />
      </Primitive.Item>
      <label htmlFor={id} className="min-w-0 flex-1 py-1">
        {children}
      </label>
    </div>
  )
}

import { Switch as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

/** For what takes effect at once; in a form that is sent later, use a check box. */
export function Switch({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root
      className={cn(
        'peer inline-flex h-[18px] w-[30px] shrink-0 items-center rounded-full bg-control px-0.5 transition-colors disabled:cursor-not-allowed disabled:opacity-50 aria-checked:bg-fill forced-colors:border forced-colors:bg-surface forced-colors:px-px forced-colors:aria-checked:bg-accent',
        className,
      )}
      {...props}
    >
      <Primitive.Thumb className="block size-3.5 rounded-full bg-white transition-transform data-[state=checked]:translate-x-3 forced-colors:bg-control forced-colors:data-[state=checked]:bg-[Canvas]" />
    </Primitive.Root>
  )
}

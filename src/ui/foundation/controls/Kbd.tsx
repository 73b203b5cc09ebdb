import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

/** A key combination, as it is shown to the person. */
export function Kbd({ className, ...props }: ComponentProps<'kbd'>) {
  return (
    <kbd
      className={cn(
        'inline-flex h-6.5 items-center rounded-row border border-line-2 bg-outlined px-2 font-sans text-caption font-medium',
        className,
      )}
      {...props}
    />
  )
}

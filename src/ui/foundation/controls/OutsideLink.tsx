import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

/** A link that opens in the person's browser. */
export function OutsideLink({ className, ...props }: ComponentProps<'a'> & { href: string }) {
  return (
    <a
      target="_blank"
      rel="noreferrer"
      className={cn('rounded-chip text-accent hover:underline', className)}
      {...props}
    />
  )
}

import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

/** What is wrong with the field above, read out when it appears; nothing without a text. */
export function FieldError({ className, children, ...props }: ComponentProps<'p'>) {
  if (!children) return null
  return (
    <p role="alert" className={cn('text-caption wrap-anywhere text-danger', className)} {...props}>
      {children}
    </p>
  )
}

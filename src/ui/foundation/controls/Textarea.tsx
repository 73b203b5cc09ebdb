import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

/** A large one, whose ring would be in the way, takes `focus:shadow-none`. */
export function Textarea({ className, ...props }: ComponentProps<'textarea'>) {
  return (
    <textarea
      className={cn('field block min-h-16 w-full min-w-0 px-2.25 py-1.5', className)}
      {...props}
    />
  )
}

import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

/** A large one, whose ring would be in the way, takes `focus:shadow-none`. */
export function Textarea({ className, value, ...props }: ComponentProps<'textarea'>) {
  return (
    <textarea
      // It knows no other line ends: given some, it would be filled anew at each drawing.
      value={typeof value === 'string' ? value.replace(/\r\n?/g, '\n') : value}
      autoComplete="off" // else the browser keeps what is typed on the disk, in the clear
      dir="auto" // each line runs in the direction of its own script
      className={cn('field block min-h-16 w-full min-w-0 px-2.25 py-1.5', className)}
      {...props}
    />
  )
}

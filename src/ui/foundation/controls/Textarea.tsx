import { type ComponentProps, useImperativeHandle, useLayoutEffect, useRef } from 'react'
import { cn } from './cn.ts'

/** A large one, whose ring would be in the way, takes `focus:shadow-none`. */
export function Textarea({ className, value, ...props }: ComponentProps<'textarea'>) {
  return (
    <BareTextarea
      // It knows no other line ends: given some, it would be filled anew at each drawing.
      value={typeof value === 'string' ? value.replace(/\r\n?/g, '\n') : value}
      dir="auto" // each line runs in the direction of its own script
      className={cn('field block min-h-16 w-full min-w-0 px-2.25 py-1.5', className)}
      {...props}
    />
  )
}

/**
 * It has no look of its own. And no default value: React would keep that like the value, and with each
 * change of it the browser begins a new step to undo.
 */
export function BareTextarea({ ref, ...props }: ComponentProps<'textarea'>) {
  const area = useRef<HTMLTextAreaElement>(null)
  useImperativeHandle(ref, () => area.current!)
  useLayoutEffect(() => {
    area.current!.defaultValue = '' // React begins with the value
  }, [])
  return (
    <textarea
      ref={area}
      defaultValue=""
      autoComplete="off" // else the browser keeps what is typed on the disk, in the clear
      {...props}
    />
  )
}

import type { ComponentProps } from 'react'
import { cn } from './cn.ts'
import { useRowTabIndex } from './rowControls.ts'

/** 36 px high; in toolbars and headers give it `h-8`. Mark a wrong value with `aria-invalid`. */
export function Input({ className, type = 'text', ...props }: ComponentProps<'input'>) {
  return (
    <input
      type={type}
      dir="auto"
      tabIndex={useRowTabIndex()}
      // Who scrolls the page over a number must not change it.
      onWheel={type === 'number' ? ({ currentTarget }) => currentTarget.blur() : undefined}
      className={cn('field h-9 w-full min-w-0 px-2.25 text-ellipsis', className)}
      {...props}
    />
  )
}

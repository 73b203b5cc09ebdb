import type { ComponentProps, MouseEvent } from 'react'
import { cn } from './cn.ts'
import { useRowTabIndex } from './rowControls.ts'
import { Spinner } from './Spinner.tsx'

const VARIANTS = {
  default: 'bg-fill text-white shadow-button not-disabled:hover:bg-fill-hover',
  outline:
    'border-line-2 bg-outlined text-text not-disabled:hover:bg-hover dark:not-disabled:hover:bg-press',
  ghost: 'text-text-2 not-disabled:hover:bg-hover not-disabled:hover:text-text',
  destructive: 'bg-danger-fill text-white shadow-button not-disabled:hover:bg-danger-fill-hover',
}

const SIZES = {
  default: 'h-9 rounded-field px-3.25 text-ui',
  sm: 'h-8 rounded-row px-2.75 text-small has-[>svg:first-child]:pl-2.25',
  row: 'h-7 rounded-row px-2.25 text-caption',
  icon: 'size-8 rounded-row',
  'icon-row': 'size-7 rounded-row',
}

interface ButtonLook {
  variant?: keyof typeof VARIANTS | undefined
  size?: keyof typeof SIZES | undefined
}

/** The classes of a button, for links and labels that look like one. */
export function buttonVariants({ variant = 'default', size = 'default' }: ButtonLook = {}): string {
  return cn(
    'relative inline-flex shrink-0 cursor-pointer items-center justify-center gap-1.5 border border-transparent font-strong whitespace-nowrap transition-colors select-none',
    'disabled:cursor-not-allowed disabled:opacity-50 aria-busy:cursor-default aria-busy:opacity-50',
    VARIANTS[variant],
    SIZES[size],
  )
}

/**
 * `busy`: its work is running; it keeps width, name and focus, and ignores clicks.
 * `saves`: in a dialog, the shortcut "Save" presses it.
 */
export function Button({
  variant,
  size,
  busy = false,
  saves,
  className,
  type = 'button',
  onClick,
  children,
  ...props
}: ComponentProps<'button'> &
  ButtonLook & { busy?: boolean | undefined; saves?: boolean | undefined }) {
  function click(event: MouseEvent<HTMLButtonElement>) {
    if (busy) event.preventDefault()
    else onClick?.(event)
  }
  return (
    <button
      type={type}
      tabIndex={useRowTabIndex()}
      aria-busy={busy || undefined}
      aria-disabled={busy || undefined}
      data-saves={saves}
      className={cn(buttonVariants({ variant, size }), className)}
      onClick={click}
      {...props}
    >
      {busy ? (
        <>
          <span className="inline-flex items-center gap-1.5 opacity-0">{children}</span>
          <Spinner className="absolute" />
        </>
      ) : (
        children
      )}
    </button>
  )
}

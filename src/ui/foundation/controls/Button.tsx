import { type ComponentProps, type MouseEvent, useState } from 'react'
import { cn } from './cn.ts'
import { useRowTabIndex } from './rowControls.ts'
import { Spinner } from './Spinner.tsx'

const VARIANTS = {
  default: 'bg-fill text-white shadow-button not-aria-disabled:hover:bg-fill-hover',
  outline:
    'border-line-2 bg-outlined text-text not-aria-disabled:hover:bg-hover dark:not-aria-disabled:hover:bg-press',
  ghost: 'text-text-2 not-aria-disabled:hover:bg-hover not-aria-disabled:hover:text-text',
  destructive:
    'bg-danger-fill text-white shadow-button not-aria-disabled:hover:bg-danger-fill-hover',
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
    'aria-disabled:cursor-not-allowed aria-disabled:opacity-50 aria-busy:cursor-default',
    VARIANTS[variant],
    SIZES[size],
  )
}

/**
 * One that is disabled while it has the focus, mostly by its own click, keeps the keyboard there
 * and ignores it.
 * `busy`: its work is running; it keeps width, name and focus, and ignores clicks.
 * `saves`: in its dialog or form, the shortcut "Save" does what it does.
 */
export function Button({
  variant,
  size,
  busy = false,
  disabled = false,
  saves,
  className,
  type = 'button',
  onClick,
  onFocus,
  onBlur,
  children,
  ...props
}: ComponentProps<'button'> &
  ButtonLook & { busy?: boolean | undefined; saves?: boolean | undefined }) {
  const [hasFocus, setFocus] = useState(false)
  const isOff = busy || disabled

  function click(event: MouseEvent<HTMLButtonElement>) {
    if (isOff) event.preventDefault()
    else onClick?.(event)
  }
  return (
    <button
      type={type}
      tabIndex={useRowTabIndex()}
      aria-busy={busy || undefined}
      disabled={disabled && !hasFocus}
      aria-disabled={isOff || undefined}
      data-saves={saves}
      className={cn(buttonVariants({ variant, size }), className)}
      onClick={click}
      onFocus={(event) => {
        setFocus(true)
        onFocus?.(event)
      }}
      onBlur={(event) => {
        // Still its own where the person has only gone to another window.
        setFocus(event.currentTarget === document.activeElement)
        onBlur?.(event)
      }}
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

/*
 * Renders a short label as a chip in one of three looks, passing other span attributes through.
 */
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

const VARIANTS = {
  default: 'bg-tint text-accent forced-colors:outline-1 forced-colors:-outline-offset-1',
  secondary: 'bg-press text-text-2',
  outline: 'border border-line-2 px-1.5 text-text-2',
}

/** A small chip: a type, a library, a tag. A long text in it is cut. */
export function Badge({
  variant = 'default',
  className,
  children,
  ...props
}: ComponentProps<'span'> & { variant?: keyof typeof VARIANTS | undefined }) {
  // Plain text gets a span of its own, since an ellipsis doesn't work on bare text in a flex box;
  // `dir="auto"` takes the direction from the text. Other children, even text mixed with an icon,
  // go in as they are.
  return (
    <span
      className={cn(
        'inline-flex h-5 max-w-full shrink-0 items-center gap-1.25 rounded-chip px-1.75 text-caption whitespace-nowrap [&_.lucide]:size-3',
        VARIANTS[variant],
        className,
      )}
      {...props}
    >
      {typeof children === 'string' ? (
        <span dir="auto" className="truncate">
          {children}
        </span>
      ) : (
        children
      )}
    </span>
  )
}

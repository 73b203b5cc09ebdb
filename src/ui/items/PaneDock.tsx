import { ChevronDown, ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../foundation/controls/cn.ts'
import { useDockResize } from './useDockResize.ts'

interface PaneDockProps {
  icon?: ReactNode
  title: string
  /** How many things it holds; none isn't worth a number. */
  count: number
  open: boolean
  onOpenChange: (open: boolean) => void
  /** A button in its header. */
  action?: ReactNode
  /** Something is being written in it: closed, it keeps that, and opens when the keyboard comes to it. */
  isWriting?: boolean
  /** Holds the least height of the open dock. */
  className: string
  children: ReactNode
}

/** Closed, it is a line at the bottom of a pane; it opens upwards over a part of it. */
export function PaneDock({
  icon,
  title,
  count,
  open,
  onOpenChange,
  action,
  isWriting = false,
  className,
  children,
}: PaneDockProps) {
  const { height, startResize, resizeByKey } = useDockResize()
  const Chevron = open ? ChevronDown : ChevronRight
  return (
    <section
      aria-label={title}
      style={open ? { height: height ?? '25%' } : undefined}
      className={cn(
        '@container relative flex max-h-1/2 shrink-0 flex-col border-t',
        open && className,
      )}
    >
      {open && (
        <hr
          aria-label={`Resize ${title}`}
          aria-valuenow={height ?? undefined}
          tabIndex={0}
          onPointerDown={startResize}
          onKeyDown={resizeByKey}
          className="absolute inset-x-0 -top-1 z-10 flex h-2 cursor-row-resize touch-none items-center justify-center border-0 outline-none after:h-1 after:w-7 after:rounded-full after:bg-line-2 hover:after:bg-control focus-visible:after:bg-accent"
        />
      )}
      <div className="relative flex h-9 shrink-0">
        <button
          type="button"
          aria-expanded={open}
          onClick={() => onOpenChange(!open)}
          className="flex flex-1 items-center gap-2 px-4 text-text-2 -outline-offset-2 hover:text-text"
        >
          {icon}
          {title}
          {count > 0 && ` (${count})`}
          <Chevron aria-hidden className="ml-auto text-text-3" />
        </button>
        <div className="absolute inset-y-0 right-10 flex items-center">{action}</div>
      </div>
      {(open || isWriting) && (
        <div
          onFocusCapture={() => open || onOpenChange(true)}
          className={open ? 'min-h-0 flex-1 scrolls-4 pb-3' : 'h-0 overflow-hidden'}
        >
          {children}
        </div>
      )}
    </section>
  )
}

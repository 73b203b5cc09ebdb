/*
 * Draws one page as an icon with two lines of text, followed by the buttons it is given. The texts
 * are built once and put in a button when the row can open, or in a plain box when it can't.
 */
import { Globe } from 'lucide-react'
import type { ReactNode } from 'react'

interface WebPageRowProps {
  title: string
  line: string
  /**
   * Goes to `onOpen` and shows in full as the tooltip, so `line` may be shortened.
   */
  url: string
  /** Without it, the row opens nothing. */
  onOpen?: ((url: string) => void) | undefined
  /** Its buttons. */
  children: ReactNode
}

/** A web page in a list. */
export function WebPageRow({ title, line, url, onOpen, children }: WebPageRowProps) {
  const texts = (
    <>
      <Globe aria-hidden className="text-text-3" />
      <span className="min-w-0 flex-1">
        <span dir="auto" className="block truncate font-medium">
          {title}
        </span>
        <span dir="auto" className="block truncate text-caption text-text-3">
          {line}
        </span>
      </span>
    </>
  )
  const look = 'flex min-w-0 flex-1 items-center gap-2.5 rounded-row px-2 py-1 text-left'
  // The children stand beside the opening button, not in it: buttons can't be nested, and a click
  // on them would open the page as well.
  return (
    <div className="group/entry flex items-center rounded-row pr-1 hover:bg-hover">
      {onOpen ? (
        <button type="button" title={url} className={look} onClick={() => onOpen(url)}>
          {texts}
        </button>
      ) : (
        <div title={url} className={look}>
          {texts}
        </div>
      )}
      {children}
    </div>
  )
}

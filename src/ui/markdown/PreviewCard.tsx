import type { MouseEvent, ReactNode } from 'react'
import { cn } from '../foundation/controls/cn.ts'
import { isForControl } from '../foundation/controls/isForControl.ts'
import { MarkdownView } from './MarkdownView.tsx'

interface PreviewCardProps {
  text: string
  onCopy: () => void
  copied: boolean
  /** A control beside the copy label. */
  trailingOverlay?: ReactNode
  overlayForcedVisible?: boolean | undefined
  className?: string | undefined
}

/** A text that is copied by a click anywhere on it. */
export function PreviewCard({
  text,
  onCopy,
  copied,
  trailingOverlay,
  overlayForcedVisible = false,
  className,
}: PreviewCardProps) {
  function click(event: MouseEvent<HTMLElement>) {
    // A part of the text may be selected to copy only that.
    if (!isForControl(event) && getSelection()?.isCollapsed !== false) onCopy()
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only the pointer needs so large a button
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard has the button in it
    <div
      onClick={click}
      className={cn(
        'group relative cursor-pointer rounded-card border border-line bg-chrome p-3.5 transition-colors',
        copied ? 'border-accent bg-tint' : 'hover:border-line-2',
        className,
      )}
    >
      <MarkdownView text={text} keepBlankLines />
      <div
        className={cn(
          // On the card's edge, where it covers no text.
          'absolute -top-2.5 right-2 flex items-center gap-1.5 rounded-chip bg-raised shadow-segment opacity-0 transition-opacity group-hover:opacity-100 has-focus-visible:opacity-100',
          (copied || overlayForcedVisible) && 'opacity-100',
        )}
      >
        <button
          type="button"
          onClick={onCopy}
          className="px-1.5 py-0.5 text-caption font-medium text-text-2"
        >
          {copied ? 'Copied' : 'Copy'}
        </button>
        {trailingOverlay}
      </div>
    </div>
  )
}

import type { ReactNode } from 'react'
import { keepFocus } from '../foundation/controls/keepFocus.ts'

/**
 * For a list and its detail pane beside each other. Where there is no room for both, as when the
 * window is zoomed, the open item takes the place of the list until it is closed. To look for an open
 * one styles both anew each time: only windows so narrow, with the sidebar, have the rules for it.
 */
export const LIST_AND_PANE =
  '@container/panes min-h-0 flex-1 @max-[560px]/panes:*:grow! @max-[560px]/panes:*:data-separator:hidden max-[800px]:@max-[560px]/panes:has-data-detail-pane:*:first:hidden! max-[800px]:@max-[560px]/panes:not-has-data-detail-pane:*:last:hidden!'

interface DetailPaneProps {
  /** Its accessible name: that of the item in it. */
  label: string
  children: ReactNode
}

/**
 * What stands beside a list and shows one of its items. Another `key` for other content lets the
 * keyboard go on in it.
 */
export function DetailPane({ label, children }: DetailPaneProps) {
  return (
    <section
      ref={keepFocus}
      tabIndex={-1}
      data-detail-pane
      aria-label={label}
      className="relative h-full [container:pane/size] outline-none after:pointer-events-none after:absolute after:inset-0 after:z-20 after:border after:border-accent after:opacity-0 focus-visible:after:opacity-100"
    >
      {children}
    </section>
  )
}

/** Says what to do while nothing is open. */
export function EmptyDetailPane({ children }: { children: string }) {
  return (
    <p className="flex h-full items-center justify-center px-5 pb-[12%] text-center text-text-3">
      {children}
    </p>
  )
}

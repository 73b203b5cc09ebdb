import { useSyncExternalStore } from 'react'
import { lastAnnounced, onAnnounced } from '../foundation/announce.ts'

/** The window's one quiet line for screen readers. */
export function Announcer() {
  const { text, count } = useSyncExternalStore(onAnnounced, lastAnnounced)
  return (
    // An open dialog hides all around it from screen readers, but for what has `aria-live`.
    <p role="status" aria-live="polite" className="sr-only select-none">
      {/* The same words again are news, too. */}
      <span key={count}>{text}</span>
    </p>
  )
}

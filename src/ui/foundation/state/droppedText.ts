/**
 * What Escape or "Cancel" took away with something typed in it. Until the person leaves the screen,
 * one click opens the form again as it was.
 */

import { useEffect, useState } from 'react'

export interface DroppedText {
  /** The same for the form that takes it back. */
  key: string
  /** What the form held. */
  held: unknown
  /** What was closed, such as "“Refund policy”". */
  what: string
  reopen(): void
}

const listeners = new Set<() => void>()
let dropped: DroppedText | null = null
let comingBack: DroppedText | null = null

export function dropText(text: DroppedText) {
  setDropped(text)
}

export function droppedText(): DroppedText | null {
  return dropped
}

export function forgetDroppedText() {
  setDropped(null)
}

export function bringTextBack() {
  comingBack = dropped
  setDropped(null)
  comingBack?.reopen()
}

export function onDroppedText(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** What this form held when it was closed, if it was opened to bring that back. */
export function useReturnedText<Held>(key: string): Held | null {
  const [held] = useState(() => (comingBack?.key === key ? (comingBack.held as Held) : null))
  useEffect(() => {
    if (comingBack?.key === key) comingBack = null
  }, [key])
  return held
}

/** For what opens such a form: once it has gone, nothing could open it again. */
export function useForgottenText(key: string) {
  useEffect(() => () => void (dropped?.key === key && setDropped(null)), [key])
}

function setDropped(next: DroppedText | null) {
  dropped = next
  for (const listener of listeners) listener()
}

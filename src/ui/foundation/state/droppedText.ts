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
  /** Asks about what is being written in its place, and goes on when that may go. */
  guard?(proceed: () => void): void
  reopen(): void
}

const listeners = new Set<() => void>()
/** The last one is offered first. */
let dropped: readonly DroppedText[] = []
let comingBack: DroppedText | null = null

export function dropText(text: DroppedText) {
  setDropped([...dropped.filter(({ key }) => key !== text.key), text])
}

export function droppedText(): DroppedText | null {
  return dropped.at(-1) ?? null
}

export function forgetDroppedText({ key }: DroppedText) {
  setDropped(dropped.filter((text) => text.key !== key))
}

export function forgetAllDroppedTexts() {
  setDropped([])
}

export function bringTextBack(text: DroppedText) {
  const { guard = (proceed: () => void) => proceed() } = text
  guard(() => {
    forgetDroppedText(text)
    comingBack = text
    text.reopen()
  })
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
  useEffect(() => () => setDropped(dropped.filter((text) => text.key !== key)), [key])
}

function setDropped(next: readonly DroppedText[]) {
  dropped = next
  for (const listener of listeners) listener()
}

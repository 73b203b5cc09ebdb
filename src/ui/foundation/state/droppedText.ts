/**
 * What Escape or "Cancel" took away with something typed in it. Until the person leaves the screen,
 * one click opens the form again as it was.
 */

import { useEffect, useState } from 'react'
import { useLatestCallback } from '../useLatestCallback.ts'

export interface DroppedText {
  /** The same for the form that takes it back. */
  key: string
  /** What the form held. */
  held: unknown
  /** What was closed, such as "“Refund policy”". */
  what: string
  /** Asks about what is being written in its place, and goes on when that may go. */
  guard?(proceed: () => void): void
  /** Opens the form, or shows what opens it (`useOpener`). */
  reopen?(): void
  /** Names what opens the form, where its own key doesn't. */
  opener?: string
}

const listeners = new Set<() => void>()
/** The last one is offered first. */
let dropped: readonly DroppedText[] = []
let comingBack: DroppedText | null = null
const openers = new Map<string, (held: unknown) => void>()

export function dropText(text: DroppedText) {
  setDropped([...dropped.filter(({ key }) => key !== text.key), text])
}

export function droppedText(): DroppedText | null {
  return dropped.at(-1) ?? null
}

export function forgetDroppedText({ key }: DroppedText) {
  setDropped(dropped.filter((text) => text.key !== key))
}

/** Also the one that was asked back without any form opening for it. */
export function forgetAllDroppedTexts() {
  comingBack = null
  setDropped([])
}

export function bringTextBack(text: DroppedText) {
  const opener = openers.get(openerOf(text))
  const goOn = (proceed: () => void) => proceed()
  // What is in sight takes the place of nothing.
  const guard = opener ? goOn : (text.guard ?? goOn)
  guard(() => {
    forgetDroppedText(text)
    comingBack = text
    if (opener) opener(text.held)
    else text.reopen?.()
  })
}

/** Whether a text was asked back, and its form hasn't taken it yet. */
export function isTextComingBack(): boolean {
  return comingBack !== null
}

/** For what opens such a form, at once or when it is shown again. `open` gets what the form held. */
export function useOpener<Held>(name: string, open: (held: Held) => void) {
  const opener = useLatestCallback(open)
  useEffect(() => {
    openers.set(name, (held) => opener(held as Held))
    if (comingBack && openerOf(comingBack) === name) opener(comingBack.held as Held)
    return () => void openers.delete(name)
  }, [name, opener])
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

function openerOf({ key, opener = key }: DroppedText): string {
  return opener
}

function setDropped(next: readonly DroppedText[]) {
  dropped = next
  for (const listener of listeners) listener()
}

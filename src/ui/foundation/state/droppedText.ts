/**
 * What was typed in a form that has gone without saving, by Escape, by "Cancel" or with the program.
 * One click opens the form again as it was. Long texts outlast the program (`typedTexts.ts`), until they
 * are saved, discarded or declined. Whoever closed one most often meant it: that is offered until they
 * leave the screen, and so again at each start of the next days. What they never closed stays in sight.
 */

import { useEffect, useState } from 'react'
import { useLatestCallback } from '../useLatestCallback.ts'
import type { ScreenId, ScreenTarget } from './screens.ts'

export interface DroppedText {
  /** The same for the form that takes it back. */
  key: string
  /** What the form held. */
  held: unknown
  /** What was closed, such as "“Refund policy”". */
  what: string
  /** Where the form opens. */
  target?: ScreenTarget | undefined
  /** Opens the form where no screen does. */
  reopen?(): void
  /** Names what opens the form inside its screen (`useOpener`). */
  opener?: string
  /** It outlasts the program. */
  isKept?: boolean
  /** When its form was closed; none where the program ended under it. */
  closedAt?: number
}

const CLOSED_FOR_MS = 3 * 24 * 60 * 60 * 1000

const NONE: readonly DroppedText[] = []

const listeners = new Set<() => void>()
let dropped: readonly DroppedText[] = []
/** Kept for the next start. */
let setAside: readonly DroppedText[] = []
let comingBack: DroppedText | null = null
const openers = new Map<string, (held: unknown) => void>()

export function dropText(text: DroppedText) {
  const stays = ({ key, closedAt }: DroppedText) => key !== text.key || !closedAt
  setAside = setAside.filter(stays)
  setDropped([...dropped.filter(stays), { ...text, closedAt: Date.now() }])
}

/** `texts`: the first is to be offered first. */
export function offerTextsFromBefore(texts: readonly DroppedText[]) {
  setDropped([...texts.toReversed(), ...dropped])
}

/**
 * The last one is to be offered first. None while one is on its way back to its form: another would take
 * its place.
 */
export function droppedTexts(): readonly DroppedText[] {
  return comingBack ? NONE : dropped
}

/** What the next start is to offer, besides what stands in forms; the first comes first. */
export function keptDroppedTexts(): DroppedText[] {
  const all = [...setAside, ...dropped, ...(comingBack ? [comingBack] : [])]
  const since = Date.now() - CLOSED_FOR_MS
  return all.filter(({ isKept, closedAt = since }) => isKept && closedAt >= since).reverse()
}

export function forgetDroppedTexts(texts: readonly DroppedText[]) {
  setDropped(dropped.filter((other) => !texts.includes(other)))
}

/** Another screen is current: what was closed on the last one isn't offered any more. */
export function leaveDroppedTexts(screen: ScreenId) {
  // Whoever went there to bring one back may want the others, too.
  if (comingBack?.target?.screen === screen) return
  // No form has opened for it.
  if (comingBack?.isKept) dropped = [...dropped, comingBack]
  comingBack = null
  putAside(() => true)
}

/** `open` leads to the form's screen, once what is written in its place may go. */
export function bringTextBack(
  text: DroppedText,
  open: (target: ScreenTarget, begin: () => void) => void,
) {
  function begin() {
    comingBack = text
    forgetDroppedTexts([text])
  }
  const opener = text.opener && openers.get(text.opener)
  if (!opener && text.target) return open(text.target, begin)
  begin()
  // What is in sight takes the place of nothing.
  if (opener) opener(text.held)
  else text.reopen?.()
}

/** What was asked back, and its form hasn't taken yet. */
export function textComingBack(): DroppedText | null {
  return comingBack
}

/** For what opens such a form, at once or when it is shown again. `open` gets what the form held. */
export function useOpener<Held>(name: string, open: (held: Held) => void) {
  const opener = useLatestCallback(open)
  useEffect(() => {
    const openIt = (held: unknown) => opener(held as Held)
    openers.set(name, openIt)
    if (comingBack?.opener === name) opener(comingBack.held as Held)
    return () => {
      if (openers.get(name) === openIt) openers.delete(name)
    }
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
    if (comingBack?.key !== key) return
    comingBack = null
    setDropped(dropped) // the others are offered again
  }, [key])
  return held
}

/** For what opens such a form: once it has gone, the form would open elsewhere. */
export function useForgottenText(key: string) {
  useEffect(() => () => putAside((text) => text.key === key), [key])
}

/** `word`: what is new where it has no name yet, such as "block". */
export function nameOrNew(name: string, word: string): string {
  return name.trim() === '' ? `Your new ${word}` : `“${name.trim()}”`
}

/** Whether a form holds the same as before; what it holds is never changed, only replaced. */
export function isSameText(one: DroppedText, other: DroppedText): boolean {
  const [now, before] = [one.held, other.held].map(
    (held) => new Map(Object.entries(held as object)),
  )
  return one.key === other.key && [...now!].every(([name, value]) => value === before!.get(name))
}

function putAside(isLeft: (text: DroppedText) => boolean) {
  const left = dropped.filter((text) => text.closedAt && isLeft(text))
  setAside = [...setAside, ...left.filter(({ isKept }) => isKept)]
  setDropped(dropped.filter((text) => !left.includes(text)))
}

function setDropped(next: readonly DroppedText[]) {
  dropped = next
  for (const listener of listeners) listener()
}

/**
 * What was typed in a form that has gone without saving, by Escape, by "Cancel" or with the program.
 * One click opens the form again as it was. That is offered until the person leaves the screen, and for
 * long texts once more at each start (`typedTexts.ts`), until it is saved, discarded or declined.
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
  /** An earlier run has left it: it is offered on every screen. */
  isFromBefore?: boolean
}

const listeners = new Set<() => void>()
/** The last one is offered first. */
let dropped: readonly DroppedText[] = []
/** Kept for the next start. */
let setAside: readonly DroppedText[] = []
let comingBack: DroppedText | null = null
const openers = new Map<string, (held: unknown) => void>()

export function dropText(text: DroppedText) {
  const isReplaced = ({ key, isFromBefore }: DroppedText) => key === text.key && !isFromBefore
  setAside = setAside.filter((other) => !isReplaced(other))
  setDropped([...dropped.filter((other) => !isReplaced(other)), text])
}

/** `texts`: the first is to be offered first. */
export function offerTextsFromBefore(texts: readonly DroppedText[]) {
  const offered = texts.map((text) => ({ ...text, isFromBefore: true }))
  setDropped([...offered.reverse(), ...dropped])
}

export function droppedText(): DroppedText | null {
  return dropped.at(-1) ?? null
}

/** What the next start is to offer, besides what stands in forms; the first comes first. */
export function keptDroppedTexts(): DroppedText[] {
  const all = [...setAside, ...dropped, ...(comingBack ? [comingBack] : [])]
  return all.filter(({ isKept }) => isKept).reverse()
}

export function forgetDroppedText(text: DroppedText) {
  setDropped(dropped.filter((other) => other !== text))
}

/** Another screen is current: what was closed on the last one isn't offered any more. */
export function leaveDroppedTexts(screen: ScreenId) {
  if (comingBack && comingBack.target?.screen !== screen) {
    // No form has opened for it.
    if (comingBack.isKept) dropped = [...dropped, comingBack]
    comingBack = null
  }
  putAside(() => true)
}

/** `open` leads to the form's screen, once what is written in its place may go. */
export function bringTextBack(
  text: DroppedText,
  open: (target: ScreenTarget, begin: () => void) => void,
) {
  function begin() {
    comingBack = text
    forgetDroppedText(text)
  }
  const opener = openers.get(text.opener ?? text.key)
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
    if (comingBack && (comingBack.opener ?? comingBack.key) === name) {
      opener(comingBack.held as Held)
    }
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
    if (comingBack?.key === key) comingBack = null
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
  const left = dropped.filter((text) => !text.isFromBefore && isLeft(text))
  setAside = [...setAside, ...left.filter(({ isKept }) => isKept)]
  setDropped(dropped.filter((text) => !left.includes(text)))
}

function setDropped(next: readonly DroppedText[]) {
  dropped = next
  for (const listener of listeners) listener()
}

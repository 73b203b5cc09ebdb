/**
 * What was typed in a form that has gone without saving: one click opens the form again as it was.
 * What somebody has closed themselves, they most often meant to: it is offered until they leave that
 * screen, and once more after the next start (`typedTexts.ts`), unless they save the same item meanwhile.
 * What the end of the program has cut off is offered until they answer.
 */

import { useEffect, useState } from 'react'
import { useLatestCallback } from '../useLatestCallback.ts'
import type { ScreenId, ScreenTarget } from './screens.ts'
import { type DroppedText, guardForms } from './unsavedForms.ts'
import { useThisScreen } from './useScreen.ts'

/** How many of those that were closed the next start offers at most. */
const MOST_CLOSED = 20

const NONE: readonly DroppedText[] = []

const listeners = new Set<() => void>()
let current: ScreenId = 'home'
/** Screens whose texts are still offered, for somebody who went on to bring one back. */
const leftScreens = new Set<ScreenId | undefined>()
/** What is offered now. */
let dropped: readonly DroppedText[] = []
/** What was closed since the program started, offered or not. */
let closed: readonly DroppedText[] = []
let comingBack: DroppedText | null = null
/** By what they open, and the screen that they stand in: one may be hidden. */
const openers = new Map<string, (held: unknown) => void>()

export function dropText(text: DroppedText) {
  const left = { ...text, closedIn: current }
  if (text.isKept && !text.isForOneCopy) closed = [...closed, left].slice(-MOST_CLOSED)
  setDropped([...dropped, left])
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
  const unanswered = dropped.filter(({ closedIn }) => !closedIn)
  return [...unanswered, ...closed].reverse()
}

export function forgetDroppedTexts(texts: readonly DroppedText[]) {
  forget((text) => texts.includes(text))
}

/** A later change to it is saved: nobody misses what they had closed before. */
export function forgetChangesTo(id: string) {
  forget(({ changes, closedIn }) => changes === id && closedIn !== undefined)
}

/** Another screen is current: what was closed on the last one isn't offered any more. */
export function leaveDroppedTexts(screen: ScreenId) {
  if (screen === current) return
  leftScreens.add(current)
  current = screen
  // Whoever went there to bring one back may want the others, too.
  if (comingBack?.target?.screen === screen) return
  comingBack = null
  stopOffering(({ closedIn }) => leftScreens.has(closedIn))
  leftScreens.clear()
}

/** `open` leads to the form's screen, once what is written in its place may go. */
export function bringTextBack(
  text: DroppedText,
  open: (target: ScreenTarget, begin: () => void) => void,
) {
  function begin() {
    comingBack = text
    setDropped(dropped)
  }
  const opener =
    openers.get(`${text.opener} in ${current}`) ?? openers.get(`${text.closedIn} in ${current}`)
  if (!opener && text.target) return open(text.target, begin)
  // The form may be open: then it begins anew.
  guardForms(
    ({ key, screen }) => key === text.key && screen === current,
    () => {
      begin()
      if (opener) opener(text.held)
      else text.reopen?.()
    },
  )
}

/** What was asked back, and its form hasn't taken yet. */
export function textComingBack(): DroppedText | null {
  return comingBack
}

/** What was asked back has found no form, perhaps for now: it is offered as before, and so are the others. */
export function keepOffering() {
  if (!comingBack) return
  comingBack = null
  setDropped(dropped)
}

/**
 * For what opens such a form, at once or when it is shown again. `open` gets what the form held; one that
 * is open already begins anew. `what` may also be the screen, for all that was closed there and has no
 * other opener now.
 */
export function useOpener<Held>(what: string, open: (held: Held) => void) {
  const opener = useLatestCallback(open)
  const screen = useThisScreen()
  const name = `${what} in ${screen}`
  useEffect(() => {
    const openIt = (held: unknown) => opener(held as Held)
    // Several parts of a screen may open the same.
    const isFirst = !openers.has(name)
    openers.set(name, openIt)
    const isWanted = comingBack && [comingBack.opener, comingBack.closedIn].includes(what)
    if (isFirst && isWanted) opener(comingBack!.held as Held)
    return () => {
      if (openers.get(name) === openIt) openers.delete(name)
      // Closed before its form was there, it leaves that to whoever opens the same in its place, or later.
      queueMicrotask(() => {
        if (comingBack?.opener === what && !openers.has(name)) keepOffering()
      })
    }
  }, [name, what, opener])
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
    const taken = comingBack
    comingBack = null
    forgetDroppedTexts([taken]) // the others are offered again
  }, [key])
  return held
}

/** For what opens such a form: once it has gone, the form would open elsewhere. */
export function useForgottenText(key: string) {
  useEffect(() => () => stopOffering((text) => text.key === key), [key])
}

/** `word`: what is new where it has no name yet, such as "block". */
export function nameOrNew(name: string, word: string): string {
  return name.trim() === '' ? `Your new ${word}` : `“${name.trim()}”`
}

function stopOffering(isLeft: (text: DroppedText) => boolean) {
  setDropped(dropped.filter((text) => !text.closedIn || !isLeft(text)))
}

function forget(isAnswered: (text: DroppedText) => boolean) {
  closed = closed.filter((text) => !isAnswered(text))
  setDropped(dropped.filter((text) => !isAnswered(text)))
}

function setDropped(next: readonly DroppedText[]) {
  dropped = next
  for (const listener of listeners) listener()
}

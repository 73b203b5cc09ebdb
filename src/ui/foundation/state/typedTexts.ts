/**
 * What is typed outlasts the page and the program: while there are texts that are neither saved,
 * discarded nor declined, the back end keeps them in a file, from which the next start offers them.
 */

import { apiClient } from '../api/apiClient.ts'
import { takeTurns } from '../takeTurns.ts'
import { keptDroppedTexts, offerTextsFromBefore, onDroppedText } from './droppedText.ts'
import { packValue, unpackValue } from './packValue.ts'
import { type DroppedText, isSameText, onUnsavedForms, unsavedTexts } from './unsavedForms.ts'

const EVERY_MS = 2000
/** Long texts and a busy disk take longer: then it is one part of the time in so many, up to this. */
const SHARE = 10
const LATEST_MS = 10_000

const inTurn = takeTurns()
/** As the file has them; null until it was read. */
let kept: readonly DroppedText[] | null = null

/** Brings the file up to date. What fails is tried again soon. */
export async function keepLatestTexts() {
  await inTurn(keepChanged).catch(() => {})
}

async function keepChanged() {
  if (!kept) {
    const packed = (await apiClient.typedTexts.get()) as Parameters<typeof unpackValue>[0]
    kept = (unpackValue(packed) ?? []) as DroppedText[]
    offerTextsFromBefore(kept)
  }
  const before = kept
  const texts = [...unsavedTexts(), ...keptDroppedTexts()]
  const isKept = (text: DroppedText, at: number) =>
    isSameText(text, before[at]!) && text.closedIn === before[at]!.closedIn
  if (texts.length === before.length && texts.every(isKept)) return
  await apiClient.typedTexts.keep(packValue(texts))
  kept = texts
}

/** Offers what the last run has left, and keeps what is typed from now on. Gives what ends it. */
export function keepTexts(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let hasEnded = false
  async function keepOn() {
    // Between two keys.
    await new Promise((resolve) => requestIdleCallback(resolve, { timeout: EVERY_MS }))
    const began = performance.now()
    await keepLatestTexts()
    const tookMs = performance.now() - began
    const pauseMs = Math.min(Math.max(EVERY_MS, tookMs * SHARE), LATEST_MS)
    if (!hasEnded) timer = setTimeout(keepOn, pauseMs)
  }
  void keepOn()
  // What was saved, discarded or declined goes at once.
  const stops = [onUnsavedForms(keepLatestTexts), onDroppedText(keepLatestTexts)]
  return () => {
    hasEnded = true
    clearTimeout(timer)
    for (const stop of stops) stop()
  }
}

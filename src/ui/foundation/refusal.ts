/**
 * Failures that have no place of their own on screen, such as that of a heart in a list. The
 * person is told of the last one.
 */
import { problemSentence } from './api/problemSentence.ts'

interface Refusal {
  reason: string
  /** Something else that was asked for at the same time was done. */
  isPartial: boolean
}

let refusal: Refusal | null = null
const listeners = new Set<() => void>()

/** For the `catch` of a request: `request.catch(tellRefusal)`. */
export function tellRefusal(error: unknown, isPartial = false) {
  setRefusal({ reason: problemSentence(error), isPartial })
}

export function forgetRefusal() {
  setRefusal(null)
}

export function currentRefusal(): Refusal | null {
  return refusal
}

export function onRefusal(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

function setRefusal(next: Refusal | null) {
  refusal = next
  for (const listener of listeners) listener()
}

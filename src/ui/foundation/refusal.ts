/**
 * Failures that have no place of their own on screen, such as that of a heart in a list. The
 * person is told of the last one.
 */
import { problemSentence } from './api/problemSentence.ts'

let refusal: string | null = null
const listeners = new Set<() => void>()

/** For the `catch` of a request: `request.catch(tellRefusal)`. */
export function tellRefusal(error: unknown) {
  setRefusal(problemSentence(error))
}

export function forgetRefusal() {
  setRefusal(null)
}

export function currentRefusal(): string | null {
  return refusal
}

export function onRefusal(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

function setRefusal(next: string | null) {
  refusal = next
  for (const listener of listeners) listener()
}

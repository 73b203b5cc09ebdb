/**
 * Long work stops every 25 ms, so that waiting requests and timers get their turn. When the program
 * closes, it ends at the next of these pauses.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { inSlicesOf } from '../pace.ts'

export const SLICE_MS = 25

/** Ends a pass in the middle. What it was at is done again by the next one. */
export class StoppedError extends Error {
  override name = 'StoppedError'
}

let isStopped = false

export function stopLongWork(stop: boolean) {
  isStopped = stop
}

export function isLongWorkStopped(): boolean {
  return isStopped
}

export async function letOthersIn() {
  await nextTurn()
  if (isStopped) throw new StoppedError()
}

/** Gives a function to await between the steps of long work. */
export function inSlices(): () => Promise<void> {
  return inSlicesOf(SLICE_MS, letOthersIn)
}

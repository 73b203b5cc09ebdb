/** A read in a thread of its own can't be told that nobody waits for it any more: it has to look. */

/** One number, which the thread that asked changes to 1. */
let leaving: Int32Array | null = null

export function lookForLeaving(shared: Int32Array) {
  leaving = shared
}

/** Between the steps of a long read: ends it if whoever asked has gone. */
export function assertAwaited() {
  if (leaving && Atomics.load(leaving, 0) === 1) throw new Error('Nobody waits for this read.')
}

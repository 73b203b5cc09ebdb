import { setImmediate as nextTurn } from 'node:timers/promises'

/** Gives a function to await between the steps of long work: now and then it lets others in. */
export function inSlicesOf(
  milliseconds: number,
  letOthersIn: () => Promise<unknown> = nextTurn,
): () => Promise<void> {
  let end = performance.now() + milliseconds
  return async () => {
    if (performance.now() < end) return
    await letOthersIn()
    end = performance.now() + milliseconds
  }
}

const SLICE_MS = 8

/** Takes all steps of long work, with others' turns in between. */
export async function takeSteps<Result>(steps: Generator<void, Result>): Promise<Result> {
  const pause = inSlicesOf(SLICE_MS)
  for (;;) {
    const { done, value } = steps.next()
    if (done) return value
    await pause()
  }
}

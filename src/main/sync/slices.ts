import { setImmediate as letOthersIn } from 'node:timers/promises'

const SLICE_MS = 25

/** Long work awaits this between its steps: every 25 ms, waiting requests and timers get their turn. */
export function inSlices(): () => Promise<void> {
  let end = performance.now() + SLICE_MS
  return async () => {
    if (performance.now() < end) return
    await letOthersIn()
    end = performance.now() + SLICE_MS
  }
}

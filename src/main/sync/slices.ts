import { setImmediate as letOthersIn } from 'node:timers/promises'

/** How long the program may be busy before waiting requests and timers get their turn. */
export const SLICE_MS = 25

/** Long work awaits this between its steps. */
export function inSlices(): () => Promise<void> {
  let end = performance.now() + SLICE_MS
  return async () => {
    if (performance.now() < end) return
    await letOthersIn()
    end = performance.now() + SLICE_MS
  }
}

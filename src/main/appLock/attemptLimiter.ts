const FREE_ATTEMPTS = 5
const FIRST_DELAY_MS = 1000
const MAX_DELAY_MS = 30_000

/**
 * Runs checks of a password one after the other, with growing delays once several in a
 * row have failed. It remembers the failures until one succeeds or it is reset.
 */
export function createAttemptLimiter() {
  let failures = 0
  let lastFailureAt = 0
  let queue: Promise<unknown> = Promise.resolve()

  async function run(check: () => boolean): Promise<boolean> {
    // Counted from the last failure: whoever waited anyway need not wait again. A clock
    // that was set back meanwhile must not make the wait any longer.
    const delay = attemptDelayMs(failures)
    const wait = Math.min(lastFailureAt + delay - Date.now(), delay)
    if (wait > 0) await new Promise((resolve) => setTimeout(resolve, wait))
    const passed = check()
    if (passed) reset()
    else {
      failures += 1
      lastFailureAt = Date.now()
    }
    return passed
  }

  function reset() {
    failures = 0
    lastFailureAt = 0
  }

  return {
    attempt(check: () => boolean): Promise<boolean> {
      const result = queue.then(() => run(check))
      queue = result.catch(() => {}) // the caller hears of it; those behind go on
      return result
    },
    reset,
  }
}

/** The wait before the next attempt after so many failures in a row. */
export function attemptDelayMs(failures: number): number {
  if (failures < FREE_ATTEMPTS) return 0
  return Math.min(FIRST_DELAY_MS * 2 ** (failures - FREE_ATTEMPTS), MAX_DELAY_MS)
}

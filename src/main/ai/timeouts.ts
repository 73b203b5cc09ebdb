/** Time limits of requests, which stand still while the person is being asked. */

type PausableTimeout = {
  /** Fires when the time is up. */
  signal: AbortSignal
  pause(): void
  resume(): void
  /** Begins anew, with this much time. */
  restart(ms: number): void
}

/** Starts at once, and never keeps the process alive. */
export function pausableTimeout(ms: number): PausableTimeout {
  const controller = new AbortController()
  let left = ms
  let startedAt = 0
  let timer: NodeJS.Timeout | null = null

  function resume() {
    if (timer || controller.signal.aborted) return
    startedAt = performance.now()
    timer = setTimeout(() => {
      timer = null
      controller.abort(new DOMException('The operation timed out.', 'TimeoutError'))
    }, left).unref()
  }
  resume()

  return {
    signal: controller.signal,
    pause() {
      if (!timer) return
      clearTimeout(timer)
      timer = null
      left = Math.max(0, left - (performance.now() - startedAt))
    },
    resume,
    restart(ms) {
      left = ms
      if (!timer) return
      clearTimeout(timer)
      timer = null
      resume()
    },
  }
}

/** Holds the time limits of one reply for as long as any work runs under it. */
export class TimeoutHold {
  private readonly timeouts = new Set<PausableTimeout>()
  private held = 0

  attach(timeout: PausableTimeout) {
    this.timeouts.add(timeout)
    if (this.held > 0) timeout.pause()
  }

  /** Its request has ended. */
  detach(timeout: PausableTimeout) {
    this.timeouts.delete(timeout)
  }

  async during<Result>(work: () => Promise<Result>): Promise<Result> {
    if (this.held === 0) for (const timeout of this.timeouts) timeout.pause()
    this.held += 1
    try {
      return await work()
    } finally {
      this.held -= 1
      if (this.held === 0) for (const timeout of this.timeouts) timeout.resume()
    }
  }
}

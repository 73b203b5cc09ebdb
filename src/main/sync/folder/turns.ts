/**
 * A drive that has gone may never answer, and each call to it keeps one of the few threads that the
 * whole process has for files. So a folder's calls run one after another, and once it hangs, the next
 * ones fail at once.
 */

import { LocationError } from '../host.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'

/** Longer than a cloud program takes to bring down a page. */
const HANGS_AFTER_MS = 2 * 60 * 1000
/** By then, a call that ends at all has mostly ended. */
const SEEMS_TO_HANG_AFTER_MS = 1000

/** Those of all folders that haven't come back yet, by when they began. */
const running = new Set<{ since: number }>()

/** Whether this process couldn't end by itself now. */
export function hasHangingCall(): boolean {
  const latest = performance.now() - SEEMS_TO_HANG_AFTER_MS
  return running.values().some(({ since }) => since < latest)
}

export class Turns {
  readonly #hangsAfterMs: number
  #last: Promise<unknown> = Promise.resolve()
  #hangs = false
  /** Gives the call that runs its whole time again. */
  #waitOn: (() => void) | null = null

  constructor(hangsAfterMs = HANGS_AFTER_MS) {
    this.#hangsAfterMs = hangsAfterMs
  }

  take<Result>(work: () => Promise<Result>): Promise<Result> {
    const answer = this.#last.then(() => this.#run(work))
    this.#last = answer.catch(() => {})
    return answer
  }

  /** Said by work that consists of many calls, whenever one has come back. */
  comesForward() {
    this.#waitOn?.()
  }

  async #run<Result>(work: () => Promise<Result>): Promise<Result> {
    if (this.#hangs) throw unreachable()
    const call = { since: performance.now() }
    running.add(call)
    const done = work().finally(() => {
      running.delete(call)
      this.#hangs = false
    })
    const hanging = Promise.withResolvers<never>()
    let timer: NodeJS.Timeout | undefined
    this.#waitOn = () => {
      clearTimeout(timer)
      timer = setTimeout(() => {
        this.#hangs = true
        hanging.reject(unreachable())
      }, this.#hangsAfterMs)
    }
    this.#waitOn()
    try {
      return await Promise.race([done, hanging.promise])
    } finally {
      clearTimeout(timer)
      this.#waitOn = null
    }
  }
}

function unreachable(): LocationError {
  return new LocationError('io', SYNC_MESSAGES.folderUnreachable)
}

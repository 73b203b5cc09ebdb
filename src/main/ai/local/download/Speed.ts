const WINDOW_MS = 5000

/** How fast bytes have arrived in the last seconds. */
export class Speed {
  #samples: { at: number; bytes: number }[] = []

  clear() {
    this.#samples = []
  }

  /** `bytes`: all that is there so far. */
  note(bytes: number) {
    const at = Date.now()
    const last = this.#samples.at(-1)
    // Pieces arrive faster than a clock ticks.
    if (last?.at === at) last.bytes = bytes
    else this.#samples.push({ at, bytes })
    while (this.#samples.length > 2 && at - this.#samples[0]!.at > WINDOW_MS) this.#samples.shift()
  }

  perSecond(): number {
    const now = Date.now()
    const recent = this.#samples.filter(({ at }) => now - at <= WINDOW_MS)
    const [first, last] = [recent[0], recent.at(-1)]
    if (!first || !last || first.at === last.at) return 0
    return Math.max(0, Math.round(((last.bytes - first.bytes) * 1000) / (last.at - first.at)))
  }
}

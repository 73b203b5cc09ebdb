import { setImmediate as nextTurn } from 'node:timers/promises'

/** Lets the rest of the program run now and then during a long job. */
export class Pacer {
  readonly yielding: boolean
  readonly #budgetMs: number
  #turnAt = performance.now()

  /** What works on the live database never yields: a write could come between its reads. */
  constructor(yielding: boolean, budgetMs = 8) {
    this.yielding = yielding
    this.#budgetMs = budgetMs
  }

  async step() {
    if (!this.yielding || performance.now() - this.#turnAt < this.#budgetMs) return
    await nextTurn()
    this.#turnAt = performance.now()
  }
}

import { inSlicesOf } from '../../pace.ts'

const SLICE_MS = 8

/** Lets the rest of the program run now and then during a long job. */
export class Pacer {
  /** What works on the live database never does: a write could come between its reads. */
  readonly yielding: boolean
  readonly step: () => Promise<void>

  constructor(yielding: boolean) {
    this.yielding = yielding
    this.step = yielding ? inSlicesOf(SLICE_MS) : async () => {}
  }
}

import assert from 'node:assert/strict'
import type { Line } from '../../../src/main/sync/changes/testPcs.ts'
import { Computer } from '../../support/computer.ts'
import { Random } from '../../support/random.ts'
import { assertNewestParts } from './newestParts.ts'
import { assertSame, type PcState } from './same.ts'
import { shorten } from './shorten.ts'

/**
 * People change shared libraries from several computers, offline for any stretch, with clocks apart
 * by hours. The changes are handed over without a folder between them, but late, and to each
 * computer in another order. When all have seen everything, all hold the same, and no text is gone.
 */
export async function proveHistories(histories: number, firstSeed = 1) {
  const pcs = PCS.map(() => new Computer<typeof import('./tasks.ts')>(TASKS))
  try {
    for (let seed = firstSeed; seed < firstSeed + histories; seed++) await proveHistory(pcs, seed)
  } finally {
    await Promise.all(pcs.map((pc) => pc.stop()))
  }
}

type Pcs = readonly Computer<typeof import('./tasks.ts')>[]

const TASKS = new URL('./tasks.ts', import.meta.url)
const BEGIN = Date.parse('2031-01-01T00:00:00.000Z')
const SECOND = 1000
const HOUR = 3600 * SECOND

/** Whose they are, what they share, and by how many hours their clocks are ahead in the beginning. */
const PCS = [
  { member: 'ana', libraries: ['local', 'team', 'blue'], ahead: 0 },
  { member: 'ana', libraries: ['local', 'team', 'blue'], ahead: 0.05 },
  { member: 'dan', libraries: ['team', 'blue'], ahead: -2 },
  { member: 'eva', libraries: ['team'], ahead: 1.5 },
]
const LIBRARIES = ['local', 'team', 'blue']
const STEPS = 120
const USUAL_STEPS = ['work', 'work', 'work', 'write', 'read'] as const
const RARE_STEPS = ['set clock', 'lose folders'] as const
/** So many steps pass before the folders are there again. */
const STEPS_AWAY = 30

/** Each has a seed of its own: when some are left out, the others stay as they were. */
type Step = { pc: number; does: (typeof USUAL_STEPS | typeof RARE_STEPS)[number]; seed: number }
type Failure = { error: unknown; log: readonly string[] }

async function proveHistory(pcs: Pcs, seed: number) {
  const random = new Random(seed)
  const steps = Array.from(
    { length: STEPS },
    (): Step => ({
      pc: Math.floor(random.next() * pcs.length),
      does: random.pick(random.chance(0.04) ? RARE_STEPS : USUAL_STEPS),
      seed: Math.floor(random.next() * 2 ** 31),
    }),
  )
  const failureOf = async (some: readonly Step[]): Promise<Failure | null> => {
    const history = new History(pcs)
    try {
      await history.play(some)
      return null
    } catch (error) {
      return { error, log: history.log }
    }
  }
  const first = await failureOf(steps)
  if (!first) return
  const { failure } = await shorten(steps, first, failureOf)
  throw new Error(`History ${seed} fails:\n${failure.log.join('\n')}`, { cause: failure.error })
}

class History {
  readonly log: string[] = []
  readonly #pcs: Pcs
  /** The right time. */
  #now = BEGIN
  /** What each computer has written for each library. */
  readonly #written = LIBRARIES.flatMap((library) =>
    PCS.map(({ libraries }, pc) => ({ library, pc, lines: [] as Line[], libraries })),
  ).filter(({ library, libraries }) => libraries.includes(library))
  /** How far each computer has read that. */
  readonly #positions = new Map<string, number>()
  readonly #texts = new Set<string>()
  /** For how many steps more a computer can't reach its folders. */
  readonly #away = PCS.map(() => 0)

  constructor(pcs: Pcs) {
    this.#pcs = pcs
  }

  async play(steps: readonly Step[]) {
    await this.#begin()
    for (const step of steps) await this.#take(step)
    await this.#settle()
    const states = await this.#states()
    assertSame(states)
    for (const library of LIBRARIES) {
      const written = this.#written.filter((page) => page.library === library)
      const lines = written.flatMap((page) => page.lines)
      assertNewestParts(library, lines, states[0])
    }
    const kept: string[] = []
    for (const pc of this.#pcs) kept.push(await pc.run(this.#now, 'textsOf'))
    const all = kept.join('\n')
    for (const text of this.#texts) assert.ok(all.includes(text), `"${text}" is gone`)
  }

  /** All have the same few things to work on. */
  async #begin() {
    for (const [index, pc] of this.#pcs.entries()) {
      pc.clockAhead = 0
      await pc.run(this.#now, 'begin', PCS[index].member, ['team', 'blue'], index)
    }
    for (const library of LIBRARIES) await this.#pcs[0].run(this.#now, 'makeLibrary', library)
    await this.#settle()
    for (const [index, pc] of this.#pcs.entries()) pc.clockAhead = PCS[index].ahead * HOUR
    this.log.length = 0
  }

  async #take({ pc, does, seed }: Step) {
    const random = new Random(seed)
    const { libraries } = PCS[pc]
    // Mostly seconds: then it matters that clocks are wrong by hours.
    this.#now += Math.floor(random.next() ** 200 * 4 * HOUR)
    for (const [index, steps] of this.#away.entries()) this.#away[index] = Math.max(0, steps - 1)
    const isAway = this.#away[pc] > 0
    if (does === 'lose folders') {
      this.#away[pc] = STEPS_AWAY
      this.log.push(`${pc} loses its folders for days`)
    } else if (does === 'set clock') {
      this.#pcs[pc].clockAhead = Math.floor((random.next() - 0.5) * 6 * HOUR)
      this.log.push(`${pc} is ${(this.#pcs[pc].clockAhead / HOUR).toFixed(1)} hours ahead`)
    } else if (does === 'work') {
      const { work, text } = await this.#pcs[pc].run(this.#now, 'work', libraries, seed)
      if (text) this.#texts.add(text)
      this.log.push(`${pc} in ${work}`)
    } else if (isAway) this.#now += Math.floor(random.next() * 4 * HOUR)
    else if (does === 'write') await this.#write(pc, random.pick(libraries))
    else await this.#read(pc, random.pick(libraries), random)
  }

  /** All write and read everything, until nobody has anything to say. */
  async #settle() {
    // What is read may give something to write, so one quiet round isn't enough.
    for (let quietRounds = 0; quietRounds < 2; ) {
      quietRounds++
      for (const { pc, library } of this.#written) {
        if (await this.#write(pc, library)) quietRounds = 0
      }
      for (const { pc, library } of this.#written) await this.#read(pc, library, null)
    }
  }

  async #write(pc: number, library: string): Promise<boolean> {
    this.#now += SECOND
    const lines = await this.#pcs[pc].run(this.#now, 'write', library)
    const page = this.#written.find((written) => written.pc === pc && written.library === library)!
    page.lines.push(...lines)
    if (lines.length > 0) this.log.push(`${pc} writes ${lines.length} lines in ${library}`)
    return lines.length > 0
  }

  /** Some of what has been written since, of the others in any order; or all of it. */
  async #read(pc: number, library: string, random: Random | null) {
    const others = this.#written.filter((page) => page.library === library && page.pc !== pc)
    if (random) others.sort(() => random.next() - 0.5)
    for (const { pc: other, lines } of others) {
      const key = `${pc} ${library} ${other}`
      const from = this.#positions.get(key) ?? 0
      const news = lines.slice(from)
      const arrived = random ? news.slice(0, random.next() * (news.length + 1)) : news
      if (arrived.length === 0) continue
      this.#positions.set(key, from + arrived.length)
      this.#now += SECOND
      const results = await this.#pcs[pc].run(this.#now, 'read', library, arrived)
      const became = arrived.map((line, index) => `\n    ${results[index]}: ${shortly(line)}`)
      this.log.push(`${pc} reads in ${library} of ${other}${became.join('')}`)
    }
    await this.#pcs[pc].run(this.#now, 'readAgain', library)
  }

  async #states(): Promise<PcState[]> {
    const states: PcState[] = []
    for (const [index, { member, libraries }] of PCS.entries()) {
      const own = new Map<string, Record<string, unknown>>()
      for (const library of libraries) {
        own.set(library, await this.#pcs[index].run(this.#now, 'stateOf', library))
      }
      states.push({ member, libraries: own })
    }
    return states
  }
}

function shortly({ ts, payload }: Line): string {
  const { kind, op, id } = JSON.parse(payload)
  return `${op} ${kind} ${id} of ${ts}`
}

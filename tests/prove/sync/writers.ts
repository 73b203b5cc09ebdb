import assert from 'node:assert/strict'
import type { Line } from '../../../src/main/sync/changes/testPcs.ts'
import { Computer } from '../../support/computer.ts'
import { Random } from '../../support/random.ts'
import { shorten } from './shorten.ts'
import type { Saved, Writer } from './writerTasks.ts'

/**
 * A person and two AI apps change the same twenty items, each by what it read of them some time
 * ago; on two computers that hear of each other only now and then. The AI apps are often started
 * again. Whatever they have saved is there in the end, unless somebody who had read it put something
 * else in its place. Between the computers the newer change counts, and the other one is in the
 * history, or in a notice. An AI app that is refused reads what it is told to, and isn't refused twice.
 */
export async function proveWriters(stories: number, firstSeed = 1, computers: 1 | 2 = 1) {
  const pcs = Array.from({ length: computers }, (): Pc => new Computer(TASKS))
  try {
    for (let seed = firstSeed; seed < firstSeed + stories; seed++) await proveStory(pcs, seed)
  } finally {
    await Promise.all(pcs.map((pc) => pc.stop()))
  }
}

type Pc = Computer<typeof import('./writerTasks.ts')>
/** Each has a seed of its own: when some are left out, the others stay as they were. */
type Step = { pc: number; does: Writer | 'share'; seed: number }
type Failure = { error: unknown; log: readonly string[] }

const TASKS = new URL('./writerTasks.ts', import.meta.url)
const BEGIN = Date.parse('2031-01-01T00:00:00.000Z')
const ITEMS = 20
const STEPS = 400

async function proveStory(pcs: readonly Pc[], seed: number) {
  const random = new Random(seed)
  const steps = Array.from(
    { length: STEPS },
    (_, index): Step => ({
      pc: random.pick([...pcs.keys()]),
      does: random.chance(0.03) ? 'share' : random.pick(['person', 'AI app', 'other AI app']),
      seed: 1000 * seed + index + ITEMS,
    }),
  )
  const failureOf = async (some: readonly Step[]): Promise<Failure | null> => {
    const story = new Story(pcs)
    try {
      await story.play(some)
      return null
    } catch (error) {
      return { error, log: story.log }
    }
  }
  const first = await failureOf(steps)
  if (!first) return
  const { failure } = await shorten(steps, first, failureOf)
  throw new Error(`Story ${seed} fails:\n${failure.log.join('\n')}`, { cause: failure.error })
}

class Story {
  readonly log: string[] = []
  readonly #pcs: readonly Pc[]
  readonly #saves: (Saved & { pc: number })[] = []
  #now = BEGIN

  constructor(pcs: readonly Pc[]) {
    this.#pcs = pcs
  }

  async play(steps: readonly Step[]) {
    for (const [index, pc] of this.#pcs.entries())
      await pc.run(this.#now, 'begin', 'ana', [], index)
    const items = await this.#pcs[0]!.run(this.#now, 'makeItems', ITEMS)
    await this.#share(0)
    // What one computer deletes for good goes on the others, too, with what was written there meanwhile.
    const isAlone = this.#pcs.length === 1
    for (const { pc, does, seed } of steps) {
      this.#now += 1000
      if (does === 'share') {
        await this.#share(pc)
        continue
      }
      const saved = await this.#pcs[pc]!.run(this.#now, 'takeTurn', does, items, seed, isAlone)
      if (!saved) continue
      this.#saves.push({ ...saved, pc })
      this.log.push(`${pc}, ${saved.what}`)
    }
    await this.#shareAll()
    for (const pc of this.#pcs) await pc.run(this.#now, 'restoreAll')
    await this.#shareAll()

    const here: { present: Set<string>; history: Set<string> }[] = []
    for (const pc of this.#pcs) here.push(await pc.run(this.#now, 'wordsHere', items))
    const replaced = new Set(this.#saves.flatMap((saved) => [...saved.replaced]))
    for (const { what, brought, pc } of this.#saves) {
      const { present, history } = here[pc]!
      const found = isAlone ? present : present.union(history)
      const lost = brought.difference(found).difference(replaced)
      assert.deepEqual([...lost], [], `gone without a word: ${what}`)
    }
  }

  /** What is joined from two changes is written once more. */
  async #shareAll() {
    for (let round = 0; round < 4; round++) await this.#share(round % this.#pcs.length)
  }

  /** The others hear of what was done on one computer. */
  async #share(from: number) {
    this.#now += 1000
    const lines: Line[] = await this.#pcs[from]!.run(this.#now, 'write', 'local')
    for (const pc of this.#pcs) {
      if (pc !== this.#pcs[from]) await pc.run(this.#now, 'read', 'local', lines)
    }
    this.log.push(`${from} shares ${lines.length} changes`)
  }
}

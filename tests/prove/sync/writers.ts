import assert from 'node:assert/strict'
import { Computer } from '../../support/computer.ts'
import { Random } from '../../support/random.ts'
import { shorten } from './shorten.ts'
import type { Saved, Writer } from './writerTasks.ts'

/**
 * A person, a chat and an AI app change the same twenty items, each by what it read of them some
 * time ago. Whatever they have saved is there in the end, unless somebody who had read it put
 * something else in its place.
 */
export async function proveWriters(stories: number, firstSeed = 1) {
  const pc = new Computer<typeof import('./writerTasks.ts')>(TASKS)
  try {
    for (let seed = firstSeed; seed < firstSeed + stories; seed++) await proveStory(pc, seed)
  } finally {
    await pc.stop()
  }
}

type Pc = Computer<typeof import('./writerTasks.ts')>
type Turn = { writer: Writer; seed: number }
type Failure = { error: unknown; log: readonly string[] }

const TASKS = new URL('./writerTasks.ts', import.meta.url)
const BEGIN = Date.parse('2031-01-01T00:00:00.000Z')
const ITEMS = 20
const TURNS = 400

async function proveStory(pc: Pc, seed: number) {
  const random = new Random(seed)
  const turns = Array.from(
    { length: TURNS },
    (_, index): Turn => ({
      writer: random.pick(['person', 'chat', 'AI app']),
      seed: 1000 * seed + index + ITEMS,
    }),
  )
  const failureOf = async (some: readonly Turn[]): Promise<Failure | null> => {
    const saves: Saved[] = []
    try {
      await play(pc, some, saves)
      return null
    } catch (error) {
      return { error, log: saves.map(({ what }) => what) }
    }
  }
  const first = await failureOf(turns)
  if (!first) return
  const { failure } = await shorten(turns, first, failureOf)
  throw new Error(`Story ${seed} fails:\n${failure.log.join('\n')}`, { cause: failure.error })
}

async function play(pc: Pc, turns: readonly Turn[], saves: Saved[]) {
  let now = BEGIN
  await pc.run(now, 'begin', 'ana', [], 1)
  const items = await pc.run(now, 'makeItems', ITEMS)
  for (const { writer, seed } of turns) {
    now += 1000
    const saved = await pc.run(now, 'takeTurn', writer, items, seed)
    if (saved) saves.push(saved)
  }
  const { present } = await pc.run(now, 'wordsHere', items)
  const replaced = new Set(saves.flatMap((saved) => [...saved.replaced]))
  for (const { what, brought } of saves) {
    const lost = brought.difference(present).difference(replaced)
    assert.deepEqual([...lost], [], `gone without a word: ${what}`)
  }
}

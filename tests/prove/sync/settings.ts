/*
 * Plays random histories on three computers and checks the settings they end with. What each
 * computer writes is kept here in memory, and the others get it in portions, which stands for
 * being offline. Computer 2 makes choices alone, 0 and 1 begin together, and 2 joins at a random
 * step; then all write and read until nothing new comes. Random draws come from the seed, and the
 * clock is moved by hand.
 */
import assert from 'node:assert/strict'
import type { Line } from '../../../src/main/sync/changes/testPcs.ts'
import { Computer } from '../../support/computer.ts'
import { Random } from '../../support/random.ts'
import type { Choice } from './choices.ts'

/**
 * One person changes the settings on three computers, each offline for any stretch. One of them joins
 * only when it has settings of its own. In the end all have the same, and of each entry the newest
 * choice; a choice from before the joining counts where the others had none.
 */
export async function proveSettings(histories: number, firstSeed = 1) {
  // All histories use the same three computers, so they must run one after another.
  const pcs = [0, 1, 2].map(() => new Computer<typeof import('./tasks.ts')>(TASKS))
  try {
    for (let seed = firstSeed; seed < firstSeed + histories; seed++) await proveHistory(pcs, seed)
  } finally {
    await Promise.all(pcs.map((pc) => pc.stop()))
  }
}

const TASKS = new URL('./tasks.ts', import.meta.url)
const BEGIN = Date.parse('2031-01-01T00:00:00.000Z')
const STEPS = 40

async function proveHistory(pcs: readonly Computer<typeof import('./tasks.ts')>[], seed: number) {
  const random = new Random(seed)
  const log: string[] = []
  const written = pcs.map((): Line[] => [])
  // How many lines of a writer a reader has had, by `reader writer`. Lines are only ever appended,
  // so the count is also where the next read starts.
  const positions = new Map<string, number>()
  const newest = new Map<string, string | null>()
  let now = BEGIN

  const choose = async (pc: number): Promise<Choice> => {
    // The clock moves before every choice, so a later choice has a later time and its own text.
    now += 1000
    const chance = Math.floor(random.next() * 2 ** 31)
    const choice = await pcs[pc].run(now, 'chooseSetting', chance, `text ${now - BEGIN}`)
    log.push(`${pc} chooses ${choice.join(': ')}`)
    return choice
  }
  const write = async (pc: number) => {
    now += 1000
    const lines = await pcs[pc].run(now, 'write', 'local')
    // The same number that `beginSettings` gets for this computer: 1, 2 or 3.
    written[pc].push(...lines.map((line) => ({ ...line, approvedIn: pc + 1 })))
    log.push(...lines.map((line) => `${pc} writes ${shortly(line)}`))
    return lines.length
  }
  const read = async (pc: number, all: boolean) => {
    for (const [other, lines] of written.entries()) {
      const from = positions.get(`${pc} ${other}`) ?? 0
      const news = lines.slice(from)
      const arrived = all ? news : news.slice(0, random.next() * (news.length + 1))
      if (other === pc || arrived.length === 0) continue
      positions.set(`${pc} ${other}`, from + arrived.length)
      now += 1000
      await pcs[pc].run(now, 'read', 'local', arrived)
      log.push(`${pc} reads ${arrived.length} lines of ${other}`)
    }
  }

  const settle = async (some: readonly number[]) => {
    // What is read may give something to write, so one quiet round isn't enough.
    for (let round = 0, quiet = 0; quiet < 2; round++) {
      assert.ok(round < 12, `They never end: ${log.join('\n')}`)
      quiet++
      // Any written line sets the count back, so it takes two rounds in a row without one to end.
      for (const pc of some) if ((await write(pc)) > 0) quiet = 0
      for (const pc of some) await read(pc, true)
    }
  }

  for (const [index, pc] of pcs.entries()) await pc.run(now, 'begin', 'ana', [], index)
  const before = new Map<string, string | null>()
  for (let count = 0; count < 4; count++) before.set(...(await choose(2)))
  for (const pc of [0, 1]) await pcs[pc].run(now, 'beginSettings', pc > 0, pc + 1)
  await settle([0, 1])
  // From 0 to 39, so computer 2 always joins within the steps.
  const joinsAt = Math.floor(random.next() * STEPS)
  for (let step = 0; step < STEPS; step++) {
    if (step === joinsAt) await pcs[2].run(now, 'beginSettings', true, 3)
    // It has read all that was written before it can choose again.
    if (step === joinsAt) await read(2, true)
    const pc = Math.floor(random.next() * (step < joinsAt ? 2 : 3))
    const does = random.pick(['choose', 'choose', 'write', 'read'])
    // Choices come in the order of the clock, so overwriting leaves the newest.
    if (does === 'choose') newest.set(...(await choose(pc)))
    else if (does === 'write') await write(pc)
    else await read(pc, false)
  }
  await settle([0, 1, 2])

  // An early choice of computer 2 is expected only if it isn't null and nobody chose that entry
  // during the steps.
  for (const [entry, is] of before) if (is !== null && !newest.has(entry)) newest.set(entry, is)
  const states = []
  for (const pc of pcs) {
    for (const [entry, is] of newest) {
      const found = await pc.run(now, 'chosenSetting', entry)
      assert.equal(found, is, `History ${seed}, ${entry}:\n${log.join('\n')}`)
    }
    states.push(await pc.run(now, 'stateOf', 'local'))
  }
  // The loop above looks only at entries that were chosen; this compares the whole state.
  for (const state of states) assert.deepEqual(state, states[0], `History ${seed}`)
}

function shortly({ ts, payload }: Line): string {
  const { id, row, changedAt } = JSON.parse(payload)
  return `${id} at ${ts}${row.seed ? ', a seed' : ''} ${JSON.stringify(changedAt ?? null)}`
}

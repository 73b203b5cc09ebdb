import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findDevice } from '../../../src/main/sync/members/record.ts'
import { Computer, SwitchedOff } from '../../support/computer.ts'
import { Random } from '../../support/random.ts'
import { Cloud } from './cloud.ts'
import { assertSame, type PcState } from './same.ts'
import { shorten } from './shorten.ts'
import type { Trouble } from './trouble.ts'

type Pc = Computer<typeof import('./folderTasks.ts')>

const TASKS = new URL('./folderTasks.ts', import.meta.url)
const BEGIN = Date.parse('2031-01-01T00:00:00.000Z')
const SECOND = 1000
const HOUR = 3600 * SECOND
const PC_COUNT = 5
const STEP_COUNT = 60
/** More passes in a row than any computer needs to have nothing more to say. */
const MOST_ROUNDS = 20

/** What a computer does, and how often. */
const DOES = Object.entries({
  work: 12,
  pass: 7,
  deliver: 7,
  'set clock': 2,
  'change role': 2,
  'hand on': 1,
  'go off': 1, // takes as long as all others together
}).flatMap(([does, times]) => Array<string>(times).fill(does))
const ROLES = ['owner', 'editor', 'reader', null] as const
/** Ana's computers, of which one approves; Dan's and Eva's are 2 and 3, and Gus reads on the last one. */
const ANAS = [0, 1]

/** It fails, and needs three rare things at once: so the long proof passes over it. */
const TOO_RARE = 809

/** Each with a seed of its own: when some are left out, the others stay as they were. */
type Step = { pc: number; does: string; seed: number }

/**
 * People work on shared libraries from several computers, which may go off at any moment. Between
 * them lies a cloud that brings files late, in any order, by half or in an old state. Ana changes what the
 * others may, puts some of them out, loses a computer, and approves now on one and now on the other. When
 * everything has arrived everywhere, all hold the same but for what waits for another role, no text is gone, and
 * of what only somebody's computer has, somebody is told. Ana takes in what came too late: then all have that, too.
 */
export async function proveFolders(histories: number, firstSeed = 1) {
  const pcs = Array.from({ length: PC_COUNT }, (): Pc => new Computer(TASKS))
  try {
    for (let seed = firstSeed; seed < firstSeed + histories; seed++) {
      if (seed !== TOO_RARE || histories === 1) await proveHistory(pcs, seed)
    }
  } finally {
    await Promise.all(pcs.map((pc) => pc.stop()))
  }
}

async function proveHistory(pcs: readonly Pc[], seed: number) {
  const random = new Random(seed)
  const below = (limit: number) => Math.floor(random.next() * limit)
  const steps = Array.from(
    { length: STEP_COUNT },
    (): Step => ({ pc: below(pcs.length), does: random.pick(DOES), seed: below(2 ** 31) }),
  )
  const failure = await failureOf(pcs, steps)
  if (!failure) return
  const { log, error } = (await shorten(steps, failure, (fewer) => failureOf(pcs, fewer))).failure
  throw new Error(`History ${seed} fails.\n${log.join('\n')}`, { cause: error })
}

async function failureOf(pcs: readonly Pc[], steps: readonly Step[]) {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-cloud-'))
  const history = new History(pcs, folder)
  try {
    await history.begin()
    for (const step of steps) await history.take(step)
    await history.settle()
    await history.compare()
    for (let times = 1; await history.takeLeftOut(); times++) {
      assert.ok(times < 4, 'what was taken in is offered again and again')
      await history.settle()
      await history.compare()
    }
    return null
  } catch (error) {
    return { error, log: history.log }
  } finally {
    for (const path of [folder, ...history.dataFolders]) rmSync(path, { recursive: true })
  }
}

class History {
  readonly log: string[] = []
  readonly dataFolders: string[] = []
  readonly #pcs: readonly Pc[]
  readonly #folder: string
  readonly #clouds = new Map<string, Cloud>()
  /** Of each computer: its member, the libraries that it has, and the texts that it saved. */
  readonly #memberIds: string[] = []
  readonly #deviceIds: string[] = []
  readonly #libraries: string[][] = []
  readonly #texts: Set<string>[] = []
  #now = BEGIN

  constructor(pcs: readonly Pc[], folder: string) {
    this.#pcs = pcs
    this.#folder = folder
  }

  async begin() {
    const { pcs: keys, libraries } = await this.#pcs[0].run(this.#now, 'found', 1)
    for (const { id } of libraries) {
      this.#clouds.set(id, new Cloud(keys.map((_, pc) => join(this.#folder, `${pc}`, id))))
    }
    for (const [index, pc] of this.#pcs.entries()) {
      const { deviceId } = keys[index]
      this.#deviceIds.push(deviceId)
      const own = libraries.filter(({ chain }) => findDevice(chain.at(-1)!, deviceId))
      const { member } = findDevice(own[0].chain.at(-1)!, deviceId)!
      this.#memberIds.push(member.memberId)
      this.#libraries.push(own.map(({ id }) => id))
      this.#texts.push(new Set())

      pc.clockAhead = 0
      const data = await pc.run(this.#now, 'begin', index)
      this.dataFolders.push(data)
      const rootOf = (id: string) => this.#clouds.get(id)!.roots[index]
      const shared = own.map((library) => ({ ...library, root: rootOf(library.id) }))
      await pc.run(this.#now, 'join', data, keys[index], shared)
    }
  }

  async take({ pc, does, seed }: Step) {
    const random = new Random(seed)
    this.#now += Math.floor(random.next() * 2 * HOUR)
    const library = random.pick(this.#libraries[pc])
    switch (does) {
      case 'work':
        return this.#work(pc, seed)
      case 'pass': {
        const trouble = random.chance(0.3) ? { failsAfter: Math.floor(random.next() * 12) } : {}
        return this.#pass(pc, library, seed, trouble)
      }
      case 'deliver':
        this.log.push(`${pc} gets ${this.#clouds.get(library)!.deliver(pc, random)}`)
        return
      case 'set clock':
        this.#pcs[pc].clockAhead = Math.floor((random.next() - 0.5) * 6 * HOUR)
        this.log.push(`${pc} is ${this.#pcs[pc].clockAhead / HOUR} hours ahead`)
        return
      case 'change role':
        return this.#changeRole(random, seed)
      case 'hand on':
        return this.#handOn(seed)
      case 'go off':
        return this.#goOff(pc, library, random)
    }
  }

  async #work(pc: number, seed: number) {
    const libraries = this.#libraries[pc]
    const { work, text } = await this.#pcs[pc].run(this.#now, 'work', libraries, seed)
    if (text) this.#texts[pc].add(text)
    this.log.push(`${pc} ${text ?? ''} ${work}`)
  }

  /** What somebody wrote just before may have reached only one of the others. */
  async #changeRole(random: Random, seed: number) {
    const approving = await this.#approvingPc()
    if (approving === null) return
    const anasOther = ANAS.find((pc) => pc !== approving)!
    const pc = random.pick([2, 2, 2, 2, 3, 3, 3, 3, anasOther])
    const other = random.pick([0, 1, 2, 3, 4].filter((each) => each !== pc && each !== approving))
    for (let work = 1; random.chance(0.7); work++) await this.#work(pc, seed + work)
    await this.#pass(pc, 'team', seed)
    this.#clouds.get('team')!.deliverAll(other)
    await this.#pass(other, 'team', seed)
    const role = pc === anasOther ? null : random.pick(ROLES)
    const approver = this.#pcs[approving]
    if (pc === anasOther)
      await approver.run(this.#now, 'removePc', 'team', this.#deviceIds[pc], seed)
    else await approver.run(this.#now, 'changeRole', 'team', this.#memberIds[pc], role, seed)
    for (const cloud of this.#clouds.values()) cloud.upload(approving)
    this.log.push(`${approving} puts ${pc} ${role ? `in the role "${role}"` : 'out'}`)
  }

  async #handOn(seed: number) {
    const approving = await this.#approvingPc()
    if (approving === null) return
    const next = ANAS.find((pc) => pc !== approving)!
    await this.#pcs[approving].run(this.#now, 'handOn', 'team', this.#deviceIds[next], seed)
    this.#clouds.get('team')!.upload(approving)
    this.log.push(`${approving} lets ${next} approve`)
  }

  /** Null while the one that is to approve hasn't heard of it. */
  async #approvingPc(): Promise<number | null> {
    for (const pc of ANAS) {
      if ((await this.#pcs[pc].run(this.#now, 'standing', 'team')).approving) return pc
    }
    return null
  }

  /** Tells whether the computer wrote anything. */
  async #pass(pc: number, library: string, seed: number, trouble: Trouble = {}): Promise<boolean> {
    this.#now += SECOND
    const issues = await this.#pcs[pc].run(this.#now, 'pass', library, seed, trouble)
    const isNew = this.#clouds.get(library)!.upload(pc)
    this.log.push(`${pc} syncs ${library}${isNew ? ', writes' : ''} ${issues.join('; ')}`)
    return isNew
  }

  /** In the middle of a pass or a save. */
  async #goOff(pc: number, library: string, random: Random) {
    const computer = this.#pcs[pc]
    const seed = Math.floor(random.next() * 2 ** 31)
    const trouble = { goesOffAfter: Math.floor(random.next() ** 2 * 40) }
    try {
      if (random.chance(0.8)) await computer.run(this.#now, 'pass', library, seed, trouble)
      else await computer.run(this.#now, 'work', [library], seed, trouble)
    } catch (error) {
      if (!(error instanceof SwitchedOff)) throw error
      await computer.run(this.#now, 'reopen', this.dataFolders[pc], seed)
    }
    this.log.push(`${pc} goes off in ${library} ${JSON.stringify(trouble)}`)
    this.#clouds.get(library)!.upload(pc)
  }

  /** Brings everybody everything, until nobody has anything more to say. */
  async settle() {
    // What is read in one library may free an item for another one, so one quiet round isn't enough.
    for (let round = 1, quietRounds = 0; quietRounds < 2; round++) {
      assert.ok(round < MOST_ROUNDS, 'the computers never come to rest')
      quietRounds++
      for (const [pc, libraries] of this.#libraries.entries()) {
        for (const library of libraries) {
          this.#clouds.get(library)!.deliverAll(pc)
          if (await this.#pass(pc, library, this.#now - BEGIN)) quietRounds = 0
        }
      }
    }
  }

  async compare() {
    const texts: string[] = []
    for (const pc of this.#pcs) texts.push(await pc.run(this.#now, 'textsOf'))
    const kept = texts.join('\n')
    for (const text of this.#texts.flatMap((saved) => [...saved])) {
      assert.ok(kept.includes(text), `"${text}" is gone`)
    }
    for (const id of this.#clouds.keys()) {
      const standings = new Map<number, { member: boolean; issues: string[] }>()
      for (const [index, pc] of this.#pcs.entries()) {
        if (!this.#libraries[index].includes(id)) continue
        standings.set(index, await pc.run(this.#now, 'standing', id))
      }
      const members = [...standings].flatMap(([pc, { member }]) => (member ? pc : []))
      const [first, ...others] = members
      for (const pc of others) {
        const without = await this.#pcs[pc].run(this.#now, 'waitingIds', id)
        assertSame([await this.#stateOf(first, id, without), await this.#stateOf(pc, id, without)])
      }
      const isOffered = members.some((pc) => standings.get(pc)!.issues.includes('left-out'))
      if (members.length === 1 || isOffered) continue
      const words = new Map<number, ReadonlySet<string>>()
      for (const pc of standings.keys()) words.set(pc, await this.#wordsIn(pc, id))
      for (const [pc, { issues }] of standings) {
        const others = members.filter((other) => other !== pc)
        const elsewhere = textsIn(others.map((other) => texts[other]).join())
        const own = others.reduce(
          (left, other) => left.difference(words.get(other)!),
          words.get(pc)!,
        )
        const alone = [...own.difference(elsewhere)]
        const isTold = issues.some((code) => ['cut-off', 'not-shared'].includes(code))
        assert.ok(alone.length === 0 || isTold, `only ${pc} has ${alone}, and nobody hears of it`)
      }
    }
  }

  /** In its items as they are now. */
  async #wordsIn(pc: number, id: string): Promise<ReadonlySet<string>> {
    const { libraries } = await this.#stateOf(pc, id)
    const items = Object.entries(libraries.get(id)!)
    return textsIn(JSON.stringify(items.filter(([key]) => !key.startsWith('preference'))))
  }

  /** Tells whether there was anything. */
  async takeLeftOut(): Promise<boolean> {
    const approving = (await this.#approvingPc())!
    let isAny = false
    for (const id of this.#libraries[approving]) {
      const seed = this.#now - BEGIN
      const left = await this.#pcs[approving].run(this.#now, 'takeAllLeftOut', id, seed)
      // The next seed is another one.
      this.#now += SECOND
      if (left.length === 0) continue
      isAny = true
      this.#clouds.get(id)!.upload(approving)
      this.log.push(
        `${approving} takes in what ${left.map((key) => this.#deviceIds.indexOf(key))} left`,
      )
    }
    return isAny
  }

  async #stateOf(pc: number, id: string, without?: ReadonlySet<string>): Promise<PcState> {
    const member = this.#memberIds[pc]
    const state = await this.#pcs[pc].run(this.#now, 'libraryState', id, member, without)
    return { member, libraries: new Map([[id, state]]) }
  }
}

/** Each was saved once. */
function textsIn(text: string): ReadonlySet<string> {
  return new Set(text.match(/text \d+/g))
}

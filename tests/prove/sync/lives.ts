import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { RecoveryKit } from '../../../src/shared/schemas/kits.ts'
import { Computer } from '../../support/computer.ts'
import { Random } from '../../support/random.ts'
import { Cloud } from './cloud.ts'
import type { Flows, Standing } from './lifeTasks.ts'
import { assertSame, type PcState } from './same.ts'
import { shorten } from './shorten.ts'

type SuppliedKit = Pick<RecoveryKit, 'file' | 'code'>
type Pc = Computer<typeof import('./lifeTasks.ts')>

const TASKS = new URL('./lifeTasks.ts', import.meta.url)
const BEGIN = Date.parse('2031-01-01T00:00:00.000Z')
const SECOND = 1000
const HOUR = 3600 * SECOND
const STEP_COUNT = 60
/** More than it takes anybody to get in, and to read everything. */
const MOST_ROUNDS = 20

/** Whose each computer is. */
const OWNERS = ['Ana', 'Ana', 'Dan', 'Dan', 'Eva']

const DOES = Object.entries({
  write: 10,
  pass: 10,
  deliver: 12,
  'come in': 6,
  answer: 8,
  decline: 1,
  'change role': 1,
  'hand approving': 1,
  transfer: 1,
  'remove member': 1,
  'invite back': 1,
  'revoke computer': 1,
  'lose disk': 1,
  'new keys': 1,
  'approve with kit': 1,
  'new folder': 1,
  resync: 1,
}).flatMap(([does, times]) => Array<string>(times).fill(does))

type Step = { pc: number; does: string; seed: number }

/**
 * People found a library, come, go, lose computers and hand it over in any order, while a lagging cloud
 * lies between them. In the end everybody who belongs in gets in and has the same; whoever was put out
 * neither reads nor writes.
 */
export async function proveLives(lives: number, firstSeed = 1) {
  const pcs = OWNERS.map((): Pc => new Computer(TASKS))
  try {
    for (let seed = firstSeed; seed < firstSeed + lives; seed++) await proveLife(pcs, seed)
  } finally {
    await Promise.all(pcs.map((pc) => pc.stop()))
  }
}

async function proveLife(pcs: readonly Pc[], seed: number) {
  const random = new Random(seed)
  const below = (limit: number) => Math.floor(random.next() * limit)
  const steps = Array.from(
    { length: STEP_COUNT },
    (): Step => ({ pc: below(pcs.length), does: random.pick(DOES), seed: below(2 ** 31) }),
  )
  const failure = await failureOf(pcs, steps)
  if (!failure) return
  const { log, error } = (await shorten(steps, failure, (fewer) => failureOf(pcs, fewer))).failure
  throw new Error(`Life ${seed} fails.\n${log.join('\n')}`, { cause: error })
}

async function failureOf(pcs: readonly Pc[], steps: readonly Step[]) {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-cloud-'))
  const life = new Life(pcs, folder)
  try {
    await life.begin()
    for (const step of steps) await life.take(step)
    await life.settle()
    await life.compare()
    return null
  } catch (error) {
    return { error, log: life.log }
  } finally {
    for (const path of [folder, ...life.dataFolders]) rmSync(path, { recursive: true })
  }
}

class Life {
  readonly log: string[] = []
  readonly dataFolders: string[] = []
  readonly #pcs: readonly Pc[]
  readonly #folder: string
  /** The newest is where the library lies now. */
  readonly #clouds: Cloud[] = []
  /** All kits that each person has saved, the last one first. */
  readonly #kits = new Map(OWNERS.map((owner) => [owner, [] as RecoveryKit[]]))
  readonly #putOut = new Set<string>()
  /** Whose each computer is and was, by the ids it has had. */
  readonly #devices = new Map<string, string>()
  /** What was written on each disk that is still there. */
  readonly #texts = OWNERS.map(() => new Set<string>())
  #now = BEGIN
  /** Why the last thing that was asked for wasn't done. */
  #refusal: { message: string } | undefined
  /** Whether the last thing that was done reached the cloud. */
  #hasUploaded = false
  #id = ''
  #invite = ''

  constructor(pcs: readonly Pc[], folder: string) {
    this.#pcs = pcs
    this.#folder = folder
  }

  async begin() {
    for (const pc of this.#pcs.keys()) await this.#newDisk(pc, pc + 1)
    this.#id = (await this.#flow(0, 1, 'createLibrary', 'Team'))!
    await this.#saveKit(0)
    await this.#flow(0, 2, 'connectLibrary', this.#id, this.#newCloud().roots[0])
    this.#invite = (await this.#flow(0, 3, 'inviteLine', this.#id))!
    this.log.length = 0
  }

  async take({ pc, does, seed }: Step) {
    const random = new Random(seed)
    this.#now += Math.floor(random.next() * HOUR)
    switch (does) {
      case 'write':
        return this.#write(pc, seed)
      case 'pass':
        return this.#pass(pc, seed)
      case 'deliver':
        this.log.push(
          `${pc} gets ${this.#cloudOf(await this.#standing(pc), pc).deliver(pc, random)}`,
        )
        return
      case 'come in':
        return this.#comeIn(pc, seed)
      case 'answer':
        return this.#answer(pc, seed)
      case 'lose disk':
        if (await this.#canLose(pc)) await this.#newDisk(pc, seed)
        return
      case 'invite back':
        this.#putOut.delete(random.pick(OWNERS))
        return
      case 'new keys':
        return this.#newKit(pc, seed, random.chance(0.7))
      default:
        return this.#act(pc, does, random, seed)
    }
  }

  /** What only somebody in the library does. */
  async #act(pc: number, does: string, random: Random, seed: number) {
    const standing = await this.#standing(pc)
    if (!standing?.head || !standing.status.member) return
    const id = this.#id
    const { members, primaryOwner } = standing.head
    const others = members.filter(({ memberId }) => memberId !== primaryOwner)
    const devices = members.flatMap(({ active }) => active)
    switch (does) {
      case 'decline': {
        const asking = standing.status.issues.find(({ code }) => code === 'join-request')
        if (asking) await this.#flow(pc, seed, 'declineRequest', id, asking.key)
        return
      }
      case 'change role': {
        if (others.length === 0) return
        const role = random.pick(['owner', 'editor', 'reader'] as const)
        await this.#flow(pc, seed, 'setMemberRole', id, random.pick(others).memberId, role)
        return
      }
      case 'hand approving':
        await this.#flow(pc, seed, 'handApprovingRole', id, random.pick(devices))
        return
      case 'transfer':
        await this.#flow(pc, seed, 'transferPrimary', id, random.pick(members).memberId)
        return
      case 'remove member': {
        const { memberId, devices: own } = random.pick(members)
        const done = await this.#flow(pc, seed, 'removeMember', id, memberId)
        if (done) this.#putOut.add(this.#devices.get(own[0])!)
        return
      }
      case 'revoke computer':
        await this.#flow(pc, seed, 'revokeDevices', id, [random.pick(devices)])
        return
      case 'approve with kit': {
        await this.#withKit(pc, (kit) => this.#flow(pc, seed, 'takeApprovingRoleWithKit', id, kit))
        return
      }
      case 'new folder':
        return this.#moveFolder(pc, seed)
      case 'resync':
        await this.#flow(pc, seed, 'resyncLibrary', id)
    }
  }

  /** Everybody who belongs in does what they are told to, until all is quiet. */
  async settle() {
    this.log.push('--- in the end')
    for (let round = 1, quietRounds = 0; quietRounds < 3; round++) {
      assert.ok(round < MOST_ROUNDS, 'somebody never gets in, or never comes to rest')
      quietRounds++
      for (const pc of this.#pcs.keys()) {
        if (await this.#heal(pc, round)) quietRounds = 0
      }
    }
  }

  async compare() {
    const standings: (Standing | null)[] = []
    for (const pc of this.#pcs.keys()) standings.push(await this.#standing(pc))
    const members = standings.flatMap((standing, pc) => (standing?.status.member ? pc : []))
    const head = standings[members[0]]!.head!
    const states: PcState[] = []
    const texts: string[] = []
    for (const pc of members) {
      const standing = standings[pc]!
      assert.deepEqual(standing.head, head, `${pc} and ${members[0]} follow different lists`)
      const libraryId = this.#id
      const state = await this.#pcs[pc].run(this.#now, 'libraryState', libraryId, OWNERS[pc])
      states.push({ member: OWNERS[pc], libraries: new Map([[libraryId, state]]) })
      texts.push(await this.#pcs[pc].run(this.#now, 'textsOf'))
    }
    assertSame(states)
    for (const pc of members) {
      for (const text of this.#texts[pc]) {
        assert.ok(
          texts.some((all) => all.includes(text)),
          `"${text}" is gone`,
        )
      }
    }
    assert.equal(
      members.filter((pc) => standings[pc]!.status.approving).length,
      1,
      'one computer approves',
    )
    for (const [pc, standing] of standings.entries()) {
      if (!standing || standing.status.member) continue
      assert.ok(!standing.epochs.includes(head.epoch), `${pc} was put out, and has the newest key`)
    }
  }

  /** Tells whether there was anything to do. */
  async #heal(pc: number, round: number): Promise<boolean> {
    const cloud = this.#clouds.at(-1)!
    const before = await this.#standing(pc)
    cloud.deliverAll(pc)
    this.#now += SECOND
    if (before?.location && before.location !== cloud.roots[pc]) {
      await this.#flow(pc, round, 'chooseFolderAgain', this.#id, cloud.roots[pc])
    }
    const isNew = await this.#pass(pc, round)
    const standing = await this.#standing(pc)
    const has = (code: string) => standing?.status.issues.some((issue) => issue.code === code)
    if (has('stranded')) await this.#flow(pc, round, 'resyncLibrary', this.#id)
    else if (has('clone')) await this.#rejoin(pc, round)
    else if (has('replace-keys')) await this.#newKit(pc, round, true)
    else if (has('join-request') || has('vouch')) await this.#answer(pc, round)
    else if (!this.#putOut.has(OWNERS[pc]) && !standing?.status.member) {
      if (!standing?.status.waitingForApproval) await this.#comeIn(pc, round)
    } else return isNew
    return true
  }

  async #newDisk(pc: number, seed: number) {
    this.#pcs[pc].clockAhead = 0
    this.dataFolders.push(
      await this.#pcs[pc].run(this.#now, 'begin', OWNERS[pc], seed * OWNERS.length + pc),
    )
    this.#texts[pc].clear()
    this.log.push(`${pc} has an empty disk`)
  }

  /** The primary owner always has another way in: a computer that approves, or a kit that works. */
  async #canLose(pc: number): Promise<boolean> {
    const standing = await this.#standing(pc)
    if (!standing?.head || !standing.status.primary) return true
    const { members, primaryOwner } = standing.head
    const { keys } = members.find(({ memberId }) => memberId === primaryOwner)!
    return this.#kits.get(OWNERS[pc])!.some(({ file }) => file.personId === keys)
  }

  /** Somebody with several kits tries one after another. */
  async #withKit<Answer>(pc: number, use: (kit: SuppliedKit) => Promise<Answer>) {
    for (const { file, code } of this.#kits.get(OWNERS[pc])!) {
      const answer = await use({ file, code })
      if (answer) return answer
    }
    return null
  }

  async #write(pc: number, seed: number) {
    const text = await this.#pcs[pc].run(this.#now, 'write', this.#id, `text ${seed}`, seed)
    if (text) this.#texts[pc].add(text)
    this.log.push(`${pc} writes ${text}`)
  }

  /** Tells whether the computer wrote anything. */
  async #pass(pc: number, seed: number): Promise<boolean> {
    this.#now += SECOND
    if (!(await this.#standing(pc))) return false
    const status = await this.#flow(pc, seed, 'syncLibrary', this.#id)
    const issues = typeof status === 'object' ? (status?.issues ?? []) : []
    if (issues.length > 0) {
      this.log.push(`  ${issues.map(({ code, key }) => `${code} ${key}`).join(', ')}`)
    }
    return this.#hasUploaded
  }

  /** As the person would, who knows which computers are theirs and what became of them. */
  async #comeIn(pc: number, seed: number) {
    const owner = OWNERS[pc]
    const standing = await this.#standing(pc)
    if (standing?.status.member || standing?.status.waitingForApproval) return
    const location = this.#clouds.at(-1)!.roots[pc]
    const invite = this.#invite
    const others = await Promise.all(
      OWNERS.map((name, other) => (name === owner ? this.#standing(other) : null)),
    )
    const hasOther = others.some((other) => other?.status.member)
    if (!hasOther) {
      const restore = (kit: SuppliedKit) =>
        this.#flow(pc, seed, 'restoreFromRecoveryKit', { location, invite, kit })
      if (await this.#withKit(pc, restore)) return
      // They are told to wait, and do.
      if (this.#refusal?.message.startsWith('Waiting')) return
    }
    const input = hasOther
      ? { location, invite, alreadyMember: true }
      : { location, invite, alreadyMember: false, name: owner }
    await this.#flow(pc, seed, 'joinLibrary', input)
    await this.#saveKit(pc)
  }

  /** Whoever answers has called, and knows who asks. */
  async #answer(pc: number, seed: number) {
    const standing = await this.#standing(pc)
    for (const { code, key, detail } of standing?.status.issues ?? []) {
      if (code !== 'join-request' && code !== 'vouch') continue
      const asking = this.#devices.get(key)
      const isMine = asking === OWNERS[pc]
      if (code === 'vouch') {
        if (isMine) await this.#flow(pc, seed, 'vouchForDevice', this.#id, key)
        continue
      }
      const isNew = detail === 'new-member' || detail === 'reset'
      // Somebody's own computer that asks as a stranger has to ask again.
      const isWrong = detail === 'invalid' || (isNew && isMine)
      if (!asking || this.#putOut.has(asking) || isWrong) {
        await this.#flow(pc, seed, 'declineRequest', this.#id, key)
        continue
      }
      if (detail === 'waiting-for-voucher' && !isMine) continue
      const known = standing!.head!.members.find(
        ({ removed, devices }) =>
          !removed && devices.some((device) => this.#devices.get(device) === asking),
      )
      const whoItIs = known
        ? { resetMember: known.memberId }
        : { displayName: asking, role: 'editor' as const }
      const options = isNew ? whoItIs : { asMine: isMine }
      await this.#flow(pc, seed, 'approveRequest', this.#id, key, options)
    }
  }

  async #newKit(pc: number, seed: number, newIdentity: boolean) {
    const kit = await this.#flow(pc, seed, 'makeNewRecoveryKit', { newIdentity })
    if (kit) this.#kits.get(OWNERS[pc])!.unshift(kit)
  }

  async #rejoin(pc: number, seed: number) {
    if (await this.#flow(pc, seed, 'rejoinWithNewKeys')) return
    await this.#withKit(pc, (kit) => this.#flow(pc, seed, 'rejoinWithNewKeys', kit))
  }

  async #moveFolder(pc: number, seed: number) {
    const cloud = this.#newCloud()
    if (!(await this.#flow(pc, seed, 'putInNewFolder', this.#id, cloud.roots[pc]))) {
      this.#clouds.pop()
    } else cloud.upload(pc)
  }

  async #flow<Name extends keyof Flows>(
    pc: number,
    seed: number,
    name: Name,
    ...args: Parameters<Flows[Name]>
  ): Promise<Awaited<ReturnType<Flows[Name]>> | null> {
    // No two computers may come to the same keys.
    const ownSeed = seed * OWNERS.length + pc
    const { answer, refusal } = await this.#pcs[pc].run(this.#now, 'flow', ownSeed, name, args)
    this.#refusal = refusal
    const shown = JSON.stringify(args, (key, value) => (key === 'file' ? value.personId : value))
    this.log.push(`${pc} ${name} ${shown}${refusal ? `: ${refusal.message}` : ''}`)
    this.#hasUploaded = this.#clouds.map((cloud) => cloud.upload(pc)).includes(true)
    const deviceId = await this.#pcs[pc].run(this.#now, 'deviceId')
    if (deviceId) this.#devices.set(deviceId, OWNERS[pc])
    return refusal ? null : ((answer ?? true) as Awaited<ReturnType<Flows[Name]>>)
  }

  async #saveKit(pc: number) {
    const kit = await this.#pcs[pc].run(this.#now, 'kit')
    if (kit) this.#kits.get(OWNERS[pc])!.unshift(kit)
  }

  #standing(pc: number): Promise<Standing | null> {
    return this.#pcs[pc].run(this.#now, 'standing', this.#id)
  }

  #newCloud(): Cloud {
    const place = join(this.#folder, `${this.#clouds.length}`)
    const cloud = new Cloud(OWNERS.map((_, pc) => join(place, `${pc}`)))
    this.#clouds.push(cloud)
    return cloud
  }

  #cloudOf(standing: Standing | null, pc: number): Cloud {
    return (
      this.#clouds.find(({ roots }) => roots[pc] === standing?.location) ?? this.#clouds.at(-1)!
    )
  }
}

/*
 * Plays random steps of people who share one library from several computers, then lets them come
 * to rest and checks that they agree. Steps go through `take`; after them come `settle` and
 * `compare`, in this order, because the comparison holds only when everybody has seen everything.
 * Computers, clock, folders, kits and written texts belong to the `LifeWorld`, and the flows run
 * through it. What is kept here is only who was put out. Decisions rest on a computer's
 * `Standing`, asked for anew, since a flow can change it.
 */
import assert from 'node:assert/strict'
import type { KitInput } from '../../../src/shared/schemas/kits.ts'
import { Random } from '../../support/random.ts'
import type { Standing } from './lifeTasks.ts'
import type { LifeWorld } from './lifeWorld.ts'
import { assertSame, type PcState } from './same.ts'

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
/** More than it takes anybody to get in, and to read everything. */
const MOST_ROUNDS = 20

/** What one of the computers does; with a seed of its own, so that the others may be left out. */
export type Step = { pc: number; does: string; seed: number }

/**
 * Decides more than a name: only this library gets packs, nobody comes into it as a stranger, and
 * taking it off a computer only stops the syncing.
 */
const PERSONAL = 'local'

/** One library, and the people who share it; the personal one has no invite. */
export class Life {
  readonly #world: LifeWorld
  readonly #id: string
  readonly #invite: string | undefined
  /**
   * People, not computers, so one entry covers all the computers of a person. While somebody is in
   * here, `#answer` declines their requests and `#heal` doesn't bring them in.
   */
  readonly #putOut = new Set<string>()

  constructor(world: LifeWorld, libraryId: string, invite?: string) {
    this.#world = world
    this.#id = libraryId
    this.#invite = invite
  }

  /**
   * The step's seed decides the time that passes, the choices made here and the chance within the
   * flows, so a step keeps its own draws when others are left out.
   */
  async take({ pc, does, seed }: Step) {
    const random = new Random(seed)
    // This takes the first draw. Another draw before the choices below would change what every
    // seed does.
    this.#world.now += Math.floor(random.next() * HOUR)
    switch (does) {
      case 'write':
        return this.#write(pc, seed)
      case 'add pack':
        // In a shared library the step only lets time pass.
        if (this.#id === PERSONAL) await this.#flow(pc, seed, 'addPack', 'legal')
        return
      case 'pass':
        return this.#pass(pc, seed)
      case 'deliver':
        return this.#world.deliver(pc, this.#id, random)
      case 'come in':
        return this.#comeIn(pc, seed)
      case 'answer':
        return this.#answer(pc, seed)
      case 'lose disk':
        if (await this.#canLose(pc)) await this.#world.newDisk(pc, seed)
        return
      case 'copy disk': {
        // Finds another computer of the same person, or -1 when they have only this one.
        const from = this.#world.owners.findIndex(
          (owner, other) => owner === this.#world.owners[pc] && other !== pc,
        )
        const isIn = from >= 0 && (await this.#standing(from))?.status.member
        // Somebody whose last disk only waits to be let in would have to know that nobody answers.
        if (!isIn || !(await this.#canLose(pc))) return
        return this.#world.copyDisk(pc, from, this.#id, seed)
      }
      case 'use backup':
        if (await this.#canLose(pc)) await this.#world.turnToBackup(pc, this.#id, seed)
        return
      case 'take off':
        return this.#takeOff(pc, seed)
      case 'invite back':
        // May pick somebody who was never put out; then nothing changes.
        this.#putOut.delete(random.pick(this.#world.owners))
        return
      case 'new keys':
        // About seven in ten of these kits come with a new identity.
        return this.#newKit(pc, seed, random.chance(0.7))
      default:
        // The other steps need a member, which `#act` checks; a name that it doesn't know does
        // nothing.
        return this.#act(pc, does, random, seed)
    }
  }

  /** What only somebody in the library does. */
  async #act(pc: number, does: string, random: Random, seed: number) {
    const standing = await this.#standing(pc)
    // Without a member list, or when this computer isn't in it, there is nothing to choose from.
    if (!standing?.head || !standing.status.member) return
    const id = this.#id
    const { members, primaryOwner } = standing.head
    // Removed members are still in `members`, so a choice may fall on one of them. The primary
    // owner is left out just for changing roles.
    const others = members.filter(({ memberId }) => memberId !== primaryOwner)
    // Removed members add nothing here, as their `active` is empty.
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
        // Counts only when the removal went through. After a refused one the person still belongs
        // in, and `settle` has to get them there. `devices` names revoked computers too, so the
        // first will do to find the person.
        if (done) this.#putOut.add(this.#world.ownerOf(own[0])!)
        return
      }
      case 'revoke computer':
        await this.#flow(pc, seed, 'revokeDevices', id, [random.pick(devices)])
        return
      case 'approve with kit':
        return this.#takeApproving(pc, seed)
      case 'rejoin':
        // Only a computer that has been told it is a clone does this.
        if (standing.status.issues.some(({ code }) => code === 'clone')) {
          await this.#rejoin(pc, seed)
        }
        return
      case 'new folder':
        return this.#world.toNewCloud(pc, id, (root) =>
          this.#flow(pc, seed, 'putInNewFolder', id, root),
        )
      case 'resync':
        await this.#flow(pc, seed, 'resyncLibrary', id)
    }
  }

  /** Everybody who belongs in does what they are told to, until all is quiet. */
  async settle() {
    this.#world.log.push('--- in the end')
    await this.#rest()
    // By then nobody waits any longer for what never comes.
    this.#world.now += 24 * HOUR
    // The day that passed can give new work, which has to come to rest as well.
    await this.#rest()
  }

  /**
   * Ends after three rounds in a row in which no computer had anything to do. If the last work is
   * in round 16, rounds 17 to 19 are the quiet ones and it ends; work in round 17 is too late,
   * because round 20 fails.
   */
  async #rest() {
    for (let round = 1, quietRounds = 0; quietRounds < 3; round++) {
      assert.ok(round < MOST_ROUNDS, 'somebody never gets in, or never comes to rest')
      quietRounds++
      for (const pc of this.#world.owners.keys()) {
        if (await this.#heal(pc, round)) quietRounds = 0
      }
    }
  }

  /**
   * Only the computers that are members now are compared, all with the first of them. The order
   * matters little to the result but much to the message: different lists are told before the
   * different contents that follow from them.
   */
  async compare() {
    const standings: (Standing | null)[] = []
    for (const pc of this.#world.owners.keys()) standings.push(await this.#standing(pc))
    const members = standings.flatMap((standing, pc) => (standing?.status.member ? pc : []))
    // Somebody must still be in the library, or this throws.
    const head = standings[members[0]]!.head!
    const states: PcState[] = []
    const texts: string[] = []
    for (const pc of members) {
      const standing = standings[pc]!
      assert.deepEqual(standing.head, head, `${pc} and ${members[0]} follow different lists`)
      const libraryId = this.#id
      const state = await this.#world.run(pc, 'libraryState', libraryId, this.#world.owners[pc])
      states.push({ member: this.#world.owners[pc], libraries: new Map([[libraryId, state]]) })
      texts.push(await this.#world.run(pc, 'textsOf'))
      assert.deepEqual(await this.#world.run(pc, 'twins'), [], `${pc} has unchanged blocks twice`)
    }
    assertSame(states)
    // A text may be on any one of the members' computers. Texts of computers that aren't members
    // are not asked for.
    for (const pc of members) {
      for (const text of this.#world.texts[pc]) {
        assert.ok(
          texts.some((all) => all.includes(text)),
          `"${text}" is gone`,
        )
      }
    }
    // Counts device ids, not computers: a copied disk has the id of the one it was copied from.
    // Two approving computers with one id pass, while none at all fails.
    const approving = members.filter((pc) => standings[pc]!.status.approving)
    // A copy that has never written can't tell that it is one.
    const ids = new Set(approving.map((pc) => standings[pc]!.deviceId))
    assert.equal(ids.size, 1, 'one computer approves')
    // Whoever has the library without being a member may keep older keys, but not that of the
    // newest epoch. A computer without the library has nothing to check.
    for (const [pc, standing] of standings.entries()) {
      if (!standing || standing.status.member) continue
      assert.ok(!standing.epochs.includes(head.epoch), `${pc} was put out, and has the newest key`)
    }
  }

  /** Tells whether there was anything to do. */
  async #heal(pc: number, round: number): Promise<boolean> {
    const before = await this.#standing(pc)
    const root = this.#world.roots[pc]
    this.#world.deliverAll(pc)
    this.#world.now += 10 * MINUTE
    // The library still points to another folder than the person's present one, and the pass below
    // has to find the right one.
    if (before?.location && before.location !== root) {
      await this.#flow(pc, round, 'chooseFolderAgain', this.#id, root)
    }
    const isNew = await this.#pass(pc, round)
    // Asked again, because the pass may have brought a new list or new issues.
    const standing = await this.#standing(pc)
    const has = (code: string) => standing?.status.issues.some((issue) => issue.code === code)
    // One remedy a round, the first that fits, so the order is one of urgency: a computer with the
    // wrong list or with shared keys has to put that right before it answers others. Each remedy
    // makes the round count as busy, even if the flow was refused, and the next round looks again.
    if (has('stranded')) await this.#flow(pc, round, 'resyncLibrary', this.#id)
    else if (has('two-lists')) await this.#flow(pc, round, 'chooseSameList', this.#id)
    else if (has('clone')) {
      // `has` still tells of the time before the rejoin.
      const isBack = await this.#rejoin(pc, round)
      // With a lost computer went the kit.
      if (!isBack && has('replace-keys')) await this.#newKit(pc, round, true)
    } else if (has('replace-keys')) await this.#newKit(pc, round, true)
    else if (await this.#isApprovingGone(standing)) await this.#takeApproving(pc, round)
    else if (has('fork') && standing?.status.approving) await this.#keepOneCopy(pc, round, standing)
    else if (has('join-request') || has('vouch')) await this.#answer(pc, round)
    else if (!this.#putOut.has(this.#world.owners[pc]) && !standing?.status.member) {
      // Waiting counts as something to do, so a computer that waits for ever runs into
      // `MOST_ROUNDS`. The kit is tried only in rounds 4, 8, 12 and so on, which leaves the others
      // time to answer first.
      if (!standing?.status.waitingForApproval) await this.#comeIn(pc, round)
      // Nobody may be left who could answer.
      else if (round % 4 === 0) await this.#restore(pc, round)
    } else return isNew
    return true
  }

  /** The primary owner would be told to answer on a computer that isn't there any more. */
  async #isApprovingGone(standing: Standing | null): Promise<boolean> {
    // Only the primary owner can miss the approving computer, and not while sitting at it.
    if (!standing?.status.primary || standing.status.approving) return false
    for (const pc of this.#world.owners.keys()) {
      // The id is looked for on all computers, whoever owns them. A computer that lost its disk no
      // longer answers to its old one.
      if ((await this.#standing(pc))?.deviceId === standing.head!.approving) return false
    }
    return true
  }

  async #takeApproving(pc: number, seed: number) {
    await this.#world.withKit(pc, (kit) =>
      this.#flow(pc, seed, 'takeApprovingRoleWithKit', this.#id, kit),
    )
  }

  /** The primary owner always has another way in: a computer that approves, or a kit that works. */
  async #canLose(pc: number): Promise<boolean> {
    // Whoever isn't the primary owner can be let in again by others, so only the primary owner's
    // kit is looked at. It has to fit the `keys` that the list has now, which are null for a
    // retired identity.
    const standing = await this.#standing(pc)
    if (!standing?.head || !standing.status.primary) return true
    const { members, primaryOwner } = standing.head
    const { keys } = members.find(({ memberId }) => memberId === primaryOwner)!
    return this.#world.hasKit(pc, keys)
  }

  async #write(pc: number, seed: number) {
    // The seed is in the text, so that `compare` can look for it. A null means that this computer
    // may not write, and nothing is expected then.
    const text = await this.#world.run(pc, 'write', this.#id, `text ${seed}`, seed)
    if (text) this.#world.texts[pc].add(text)
    this.#world.log.push(`${pc} writes ${text}`)
  }

  /** Tells whether the computer wrote anything. */
  async #pass(pc: number, seed: number): Promise<boolean> {
    this.#world.now += SECOND
    // Without the library there is nothing to sync, and nothing was written.
    if (!(await this.#standing(pc))) return false
    const status = await this.#flow(pc, seed, 'syncLibrary', this.#id)
    // A flow that was refused may give no status, which counts as no issues.
    const issues = typeof status === 'object' ? (status?.issues ?? []) : []
    if (issues.length > 0) {
      this.#world.log.push(`  ${issues.map(({ code, key }) => `${code} ${key}`).join(', ')}`)
    }
    // Belongs to the world and not to this computer, so it must be read before another one has its
    // turn.
    return this.#world.hasUploaded
  }

  /** As the person would, who knows which computers are theirs and what became of them. */
  async #comeIn(pc: number, seed: number) {
    const owner = this.#world.owners[pc]
    const standing = await this.#standing(pc)
    if (standing?.status.member || standing?.status.waitingForApproval) return
    const location = this.#world.roots[pc]
    const invite = this.#invite
    const hasOther = await this.#hasOtherIn(pc)
    // The kit goes first; asking to join is for those whom it didn't bring in.
    if (await this.#restore(pc, seed)) return
    // They are told to wait, and do.
    if (!hasOther && this.#world.refusal?.startsWith('Waiting')) return
    // With another computer in the library, or in the personal one, the person asks as a member
    // already. Anybody else comes as a stranger and gives a name.
    const input =
      hasOther || this.#id === PERSONAL
        ? { location, invite, alreadyMember: true }
        : { location, invite, alreadyMember: false, name: owner }
    await this.#flow(pc, seed, 'joinLibrary', input)
    // If joining left a kit to save, it is saved now: `#restore` and `#canLose` depend on it
    // later.
    await this.#world.collectKit(pc)
  }

  /** With the recovery kit, which is for somebody who has no other computer in the library. */
  async #restore(pc: number, seed: number): Promise<boolean> {
    if (await this.#hasOtherIn(pc)) return false
    const location = this.#world.roots[pc]
    const restore = (kit: KitInput) =>
      this.#flow(pc, seed, 'restoreFromRecoveryKit', { location, invite: this.#invite, kit })
    // Only null counts as not restored; then `#comeIn` goes on to ask.
    return (await this.#world.withKit(pc, restore)) !== null
  }

  async #hasOtherIn(pc: number): Promise<boolean> {
    // The computer itself isn't left out. That does no harm, because callers ask only while it
    // isn't a member.
    for (const other of this.#world.owners.keys()) {
      if (this.#world.owners[other] !== this.#world.owners[pc]) continue
      if ((await this.#standing(other))?.status.member) return true
    }
    return false
  }

  /** Whoever answers has called, and knows who asks. */
  async #answer(pc: number, seed: number) {
    const standing = await this.#standing(pc)
    // It has to read the member list first.
    if (!standing?.head) return
    // The issues and the list are those from before the first answer, also for the later requests.
    for (const { code, key, detail } of standing.status.issues) {
      if (code !== 'join-request' && code !== 'vouch') continue
      const asking = this.#world.ownerOf(key)
      const isMine = asking === this.#world.owners[pc]
      if (code === 'vouch') {
        // People vouch only for their own computers and leave the others' issues alone.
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
      // Left open until somebody with a computer of the same person has vouched.
      if (detail === 'waiting-for-voucher' && !isMine) continue
      // Looks at all devices of a member, revoked ones too, so that somebody who lost every
      // computer is still known.
      const known = standing.head.members.find(
        ({ removed, devices }) =>
          !removed && devices.some((device) => this.#world.ownerOf(device) === asking),
      )
      const whoItIs = known
        ? { resetMember: known.memberId }
        : { displayName: asking, role: 'editor' as const }
      // A newcomer becomes an editor under their name, while a known person who asks as new gets
      // their old entry reset. For any other request it only matters whether the computer is the
      // answering person's own.
      const options = isNew ? whoItIs : { asMine: isMine }
      await this.#flow(pc, seed, 'approveRequest', this.#id, key, options)
    }
  }

  async #newKit(pc: number, seed: number, newIdentity: boolean) {
    const kit = await this.#flow(pc, seed, 'makeNewRecoveryKit', { newIdentity })
    if (kit) await this.#world.saveKit(pc, kit)
    // Where the power went, the keys may be new already: the computer then asks to save the kit that nobody saw.
    else await this.#world.collectKit(pc)
  }

  /**
   * First without a kit, and with it only when that fails. `#heal` takes an empty result as not
   * being back.
   */
  async #rejoin(pc: number, seed: number) {
    if (await this.#flow(pc, seed, 'rejoinWithNewKeys')) return true
    return this.#world.withKit(pc, (kit) => this.#flow(pc, seed, 'rejoinWithNewKeys', kit))
  }

  /**
   * Several copies can be reported, and all go in one flow. `asCopy` tells it that the ids are
   * those of copies.
   */
  async #keepOneCopy(pc: number, seed: number, { status }: Standing) {
    const copied = status.issues.flatMap(({ code, key }) => (code === 'fork' ? key : []))
    await this.#flow(pc, seed, 'revokeDevices', this.#id, copied, { asCopy: true })
  }

  async #takeOff(pc: number, seed: number) {
    if (this.#id === PERSONAL) {
      await this.#flow(pc, seed, 'stopSyncingHere', this.#id)
      return
    }
    if (!(await this.#canLose(pc))) return
    await this.#flow(pc, seed, 'removeLibraryFromThisPc', this.#id)
    // Still there, so the removal was refused and the texts are still expected.
    if (await this.#standing(pc)) return
    // What was never passed on went with the library, so `compare` can't ask for these texts any
    // more.
    this.#world.texts[pc].clear()
  }

  /**
   * Bound, because the method would otherwise be called with this `Life` as its `this`.
   */
  get #flow(): LifeWorld['flow'] {
    return this.#world.flow.bind(this.#world)
  }

  #standing(pc: number): Promise<Standing | null> {
    return this.#world.standing(pc, this.#id)
  }
}

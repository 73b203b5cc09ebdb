/**
 * Burglaries, played with whole back ends: a person has a desk and a laptop with a library of their own, a
 * team library that they founded and a friend's, and a kit. Some of it is stolen, and they do what the guide
 * says. Then they are in everywhere, and the thief reads nothing new.
 */

import assert from 'node:assert/strict'
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { readFileHeader } from '../../src/main/backup/retention.ts'
import { bringTogether } from '../../src/main/sync/folder/testCopies.ts'
import { approvalCode } from '../../src/shared/approvalCode.ts'
import type { KitInput, RecoveryKit } from '../../src/shared/schemas/kits.ts'
import { Pc } from '../support/pc.ts'

/**
 * `ask` takes a route in this form, then the values for its parts with a colon, then what is sent
 * along.
 */
const APPROVE = 'POST /libraries/:id/requests/:deviceId/approve'
/**
 * Each computer has a library with this id from the start, so `#found` only connects it to a
 * folder and gives no invite.
 */
const PERSONAL = 'local'

/** An invite is for a team library. */
type Shared = { id: string; location: string; invite?: string }

/**
 * The state that a burglary changes and the checks read afterwards. `moveIn` has to run first, as
 * it sets the fields marked with `!`, and `moveOut` last.
 */
class Home {
  readonly #folder = mkdtempSync(join(tmpdir(), 'brindlewick-burglary-'))
  /**
   * Holds the thief's own computers too, since they are started through `pc` like the others. So
   * they sync along and are stopped at the end.
   */
  readonly pcs: Pc[] = []
  readonly backups = join(this.#folder, 'Backups')
  desk!: Pc
  laptop!: Pc
  friend!: Pc
  /**
   * The personal library comes first and a team library second. The burglaries pick them by index,
   * so the order matters.
   */
  own: Shared[] = []
  choir!: Shared
  /**
   * The desk's first kit. It stays here when keys are replaced, because the first backup is still
   * to be opened with it.
   */
  kit!: KitInput

  /**
   * The steps build on each other: the kit is confirmed and a first backup made before any library
   * is shared, then the laptop joins the desk's libraries. The desk enters the friend's library as
   * a new member, and the laptop follows as one more computer of that member.
   */
  async moveIn() {
    ;[this.desk, this.laptop, this.friend] = await Promise.all([
      this.pc('Ana'),
      this.pc('Ana'),
      this.pc('Bob'),
    ])
    const { desk, laptop, friend } = this
    await desk.ask('PATCH /backup', {}, { folder: this.backups, createFolder: true })
    this.kit = kitOf(await desk.ask('GET /identity/pending-kit'))
    await desk.ask('POST /identity/kit-confirmed')
    await desk.ask('POST /backup/now')
    this.own = [await this.#found(desk, PERSONAL), await this.#found(desk, 'Letters')]
    for (const library of this.own) await this.addOwn(laptop, library)

    this.choir = await this.#found(friend, 'Choir')
    const { id } = this.choir
    await desk.ask('POST /libraries/join', {}, { ...asked(this.choir), alreadyMember: false })
    await friend.notices(id)
    const deviceId = await desk.deviceId()
    // Name and role are given just here, where the member is new. Approvals of further computers
    // of the same member go without them.
    await friend.ask(APPROVE, { id, deviceId }, { displayName: 'Ana', role: 'editor' })
    await sync(desk)
    await this.joinChoir(laptop)
  }

  /** With one more computer of the person. One that has no keys of theirs needs the word of another. */
  async joinChoir(pc: Pc, vouching: Pc | null = null) {
    const { friend, choir } = this
    await pc.ask('POST /libraries/join', {}, { ...asked(choir), alreadyMember: true })
    const request = { id: choir.id, deviceId: await pc.deviceId() }
    // The word has to be there before the friend answers the request.
    if (vouching) await vouching.ask('POST /libraries/:id/requests/:deviceId/vouch', request)
    await friend.notices(choir.id)
    await friend.ask(APPROVE, request, {})
    await sync(pc)
  }

  async pc(name: string): Promise<Pc> {
    const pc = await Pc.start(name)
    this.pcs.push(pc)
    return pc
  }

  async moveOut() {
    // The programs stop before their folders go, as they might still write there.
    await Promise.all(this.pcs.map((pc) => pc.stop()))
    rmSync(this.#folder, { recursive: true })
  }

  /** What it does stays on it until its cloud folders catch up. */
  async cutOff(pc: Pc) {
    // Gives the computer a copy of each own library's folder to work in, such as `Letters (away)`
    // for `Letters`, while the others stay with the original. The friend's library is not cut off.
    for (const { id, location } of this.own) {
      cpSync(location, awayFrom(location), { recursive: true })
      await pc.ask('POST /libraries/:id/folder', { id }, { location: awayFrom(location) })
    }
  }

  /**
   * Brings the two copies together, then points the computer back to the original folder. A
   * library that it no longer has is still merged, so what it did there reaches the others, but
   * there is nothing left to reconnect.
   */
  async catchUp(pc: Pc) {
    const libraries = await pc.ask('GET /libraries')
    for (const { id, location } of this.own) {
      bringTogether(awayFrom(location), location)
      if (!libraries.some((library) => library.id === id)) continue
      await pc.ask('POST /libraries/:id/folder', { id }, { location })
    }
  }

  /** To where nobody else is. */
  async moveAway(pc: Pc) {
    // Replaces `own`, so the later checks look at the new libraries and not at those left behind.
    // The personal one needs another folder name, as its first folder is still there.
    this.own = [await this.#found(pc, PERSONAL, 'Anew'), await this.#found(pc, 'New letters')]
  }

  /**
   * `folder` differs from `name` only where a library gets a second folder. Only a team library is
   * created first, and only it comes with an invite.
   */
  async #found(pc: Pc, name: string, folder = name): Promise<Shared> {
    const id = name === PERSONAL ? name : (await pc.ask('POST /libraries', {}, { name })).id
    const location = join(this.#folder, `Brindlewick - ${folder}`)
    await pc.ask('POST /libraries/:id/connect', { id }, { location, createFolder: true })
    if (id === PERSONAL) return { id, location }
    return { id, location, ...(await pc.ask('GET /libraries/:id/invite', { id })) }
  }

  /**
   * The desk is the one that approves, so this works only while it still may. `asMine` marks the
   * computer as the person's own. With a `kit`, the request is made with that kit.
   */
  async addOwn(pc: Pc, library: Shared, kit?: KitInput) {
    const asking = { ...asked(library), alreadyMember: true, ...(kit && { kit }) }
    await pc.ask('POST /libraries/join', {}, asking)
    const request = { id: library.id, deviceId: await pc.deviceId() }
    await this.desk.notices(library.id)
    await this.desk.ask(APPROVE, request, { asMine: true })
    await sync(pc)
  }
}

/**
 * Leaves `invite` out altogether for the personal library, which has none.
 */
const asked = ({ location, invite }: Shared) => ({ location, ...(invite && { invite }) })
const kitOf = ({ file, code }: RecoveryKit): KitInput => ({ file, code })
const awayFrom = (location: string) => `${location} (away)`
const sync = (pc: Pc) => pc.ask('POST /sync/now')

/**
 * Asks for no new identity, unlike `newKeys`. On a stolen computer it gives the thief a kit of the
 * keys found there.
 */
const kitMadeOn = async (pc: Pc) => kitOf(await pc.ask('POST /identity/kit'))

const takeOver = (pc: Pc, { id }: Shared, kit: KitInput) =>
  pc.ask('POST /libraries/:id/approving-pc/kit', { id }, { kit })

async function newKeys(pc: Pc): Promise<KitInput> {
  return kitOf(await pc.ask('POST /identity/kit', {}, { newIdentity: true }))
}

/** As "Remove and replace keys" does. `thiefs`: computers that the person doesn't know, and is asked about. */
async function remove(pc: Pc, { id }: Shared, stolen: Pc, thiefs: Pc[] = []): Promise<KitInput> {
  const removed = { id, deviceId: await stolen.deviceId() }
  const along = await pc.ask('GET /libraries/:id/devices/:deviceId/vouched', removed)
  const own = await pc.deviceId()
  const unknown = await Promise.all(thiefs.map((thief) => thief.deviceId()))
  const doubtful = along.doubtful.map(({ deviceId }) => deviceId)
  // Fails if a computer of the thief's is not among those that the person is asked about.
  assert.ok(unknown.every((deviceId) => doubtful.includes(deviceId)))
  // The computer that does the removing may be on the list itself, and must not put itself out.
  const vouched = along.deviceIds.filter((deviceId) => deviceId !== own)
  await pc.ask(
    'POST /libraries/:id/devices/revoke',
    { id },
    {
      deviceIds: [removed.deviceId, ...vouched, ...unknown],
      known: doubtful.filter((deviceId) => !unknown.includes(deviceId)),
    },
  )
  return newKeys(pc)
}

/**
 * Revokes one computer and nothing more: no question about others, and no new keys.
 */
async function putOut(pc: Pc, { id }: Shared, other: Pc) {
  const deviceIds = [await other.deviceId()]
  await pc.ask('POST /libraries/:id/devices/revoke', { id }, { deviceIds })
}

const restore = (pc: Pc, library: Shared, kit: KitInput) =>
  pc.ask('POST /libraries/restore', {}, { ...asked(library), kit })

/** "It was me", or "It's mine". */
async function sayMine(pc: Pc, about: string) {
  // Notices of all libraries come in one list, so each is dismissed in the library it belongs to.
  const { items } = await pc.ask('GET /notifications')
  const asked = items.filter(({ code }) => code === about)
  for (const { code, data, libraryId } of asked) {
    const issue = { id: libraryId!, code, key: String(data.key) }
    await pc.ask('POST /libraries/:id/issues/:code/:key/dismiss', issue)
  }
}

/** The friend answers the second one first. */
async function replaceTwice(
  { friend, choir: { id } }: Home,
  first: Pc,
  second: Pc,
): Promise<Outcome> {
  await sync(first)
  await newKeys(first)
  const kit = await newKeys(second)
  await sayMine(second, 'new-kit-elsewhere')
  await friend.notices(id)
  for (const pc of [second, first]) {
    await friend.ask(APPROVE, { id, deviceId: await pc.deviceId() }, {})
  }
  return { at: second, others: [first], stolen: [], kit }
}

type Outcome = {
  /** Where the person is now. */
  at: Pc
  /** More of their computers. */
  others?: Pc[]
  /**
   * Whatever has to be out at the end: the thief's own computers as well as stolen ones.
   */
  stolen: Pc[]
  /** What the person was told to keep. */
  kit: KitInput
}

/** What was stolen, and the guide's steps in one order and another. */
const BURGLARIES = {
  async 'a laptop'({ desk, laptop, own }: Home) {
    return { at: desk, stolen: [laptop], kit: await remove(desk, own[0], laptop) }
  },
  async 'a laptop, and the keys are replaced first'({ desk, laptop, own }: Home) {
    // These keys are replaced again by `remove`, and only the later kit is returned.
    await newKeys(desk)
    return { at: desk, stolen: [laptop], kit: await remove(desk, own[1], laptop) }
  },
  async 'a laptop, while another computer knows the team libraries alone'(home: Home) {
    const { desk, laptop, own } = home
    // The office is in the second library and the friend's, but not in the personal one, from
    // which the laptop is removed. The syncs let desk and office learn of each other before it
    // asks the friend.
    const office = await home.pc('Ana')
    await home.addOwn(office, own[1])
    await sync(desk)
    await sync(office)
    await home.joinChoir(office)
    return { at: desk, stolen: [laptop], kit: await remove(desk, own[0], laptop) }
  },
  async 'a laptop that deletes a library before its cloud folder has caught up'(home: Home) {
    const { desk, laptop, own } = home
    await home.cutOff(laptop)
    // In its own copy the laptop makes itself the approving computer, which the desk doesn't see.
    // Only after the desk has removed it do the two histories meet.
    for (const library of own) await takeOver(laptop, library, await kitMadeOn(laptop))
    await laptop.ask('POST /libraries/:id/delete-for-everyone', { id: own[1].id })
    const kit = await remove(desk, own[0], laptop)
    await home.catchUp(laptop)
    return { at: desk, stolen: [laptop], kit }
  },
  async 'a laptop that also removes the desk there'(home: Home) {
    const { desk, laptop, own } = home
    await home.cutOff(laptop)
    for (const library of own) await takeOver(laptop, library, await kitMadeOn(laptop))
    // The laptop removes the desk in one copy, and the desk the laptop in the other. Once merged,
    // the lists contradict each other, which `chooseLists` can settle.
    await putOut(laptop, own[0], desk)
    const kit = await remove(desk, own[0], laptop)
    await home.catchUp(laptop)
    return { at: desk, stolen: [laptop], kit }
  },
  async 'a laptop, with which the thief let one of theirs into the friend’s library'(home: Home) {
    const { desk, laptop, own, choir } = home
    const thief = await home.pc('Thief')
    // The thief comes in with a kit from the stolen laptop, and the friend approves in good faith.
    // The desk syncs before the removal, since it has to know the new computer to be asked about
    // it.
    await restore(thief, choir, await kitMadeOn(laptop))
    await approveAll(home)
    await sync(desk)
    return { at: desk, stolen: [laptop, thief], kit: await remove(desk, own[0], laptop, [thief]) }
  },
  async 'a laptop, and the friend’s library is joined again before it goes there'(home: Home) {
    const { desk, laptop, own, choir } = home
    const kit = await remove(desk, own[0], laptop)
    // Drops the library and asks to join again right after the keys were replaced, with no sync of
    // its own in between.
    await desk.ask('DELETE /libraries/:id', { id: choir.id })
    await desk.ask('POST /libraries/join', {}, { ...asked(choir), alreadyMember: true })
    return { at: desk, stolen: [laptop], kit }
  },
  async 'a laptop, on which the thief then replaces the keys'(home: Home) {
    const { desk, laptop, own } = home
    const kit = await remove(desk, own[0], laptop)
    // The friend takes the desk's new keys first, so the laptop's replacement comes on top of
    // them.
    await approveAll(home)
    await newKeys(laptop)
    return { at: desk, stolen: [laptop], kit }
  },
  async 'a laptop, on which the thief replaces the keys first'({ desk, laptop, own }: Home) {
    // The desk removes a laptop that already has other keys than its own.
    await newKeys(laptop)
    return { at: desk, stolen: [laptop], kit: await remove(desk, own[0], laptop) }
  },
  async 'a laptop with new keys, while another computer is in the friend’s library alone'(
    home: Home,
  ) {
    const { desk, laptop, own } = home
    const office = await home.pc('Ana')
    // The office shares only the friend's library, so it gets in on the desk's word. The friend
    // then answers twice: after the desk's new keys, and again after the laptop's.
    await home.joinChoir(office, desk)
    const kit = await remove(desk, own[0], laptop)
    await approveAll(home)
    await newKeys(laptop)
    await approveAll(home)
    for (const pc of [laptop, office]) await sync(pc)
    return { at: desk, others: [office], stolen: [laptop], kit }
  },
  async 'the approving computer, and the thief puts the owner out'(home: Home) {
    const { desk, laptop, own } = home
    // Here the desk is the stolen one. It puts the laptop out of both libraries and replaces the
    // keys before the owner can act.
    for (const library of own) await putOut(desk, library, laptop)
    await newKeys(desk)
    const [removed] = await laptop.notices(PERSONAL)
    assert.match(removed.message, /My kit was stolen/)
    // The owner leaves the old folder to the thief, takes new keys, and starts again in new
    // libraries. The personal library stops syncing before `moveAway` connects it elsewhere.
    await laptop.ask('POST /libraries/:id/stop-syncing', { id: PERSONAL })
    const kit = await newKeys(laptop)
    await home.moveAway(laptop)
    await approveAll(home)
    await sync(laptop)
    // The thief replaces keys once more, after the friend has answered the owner.
    await newKeys(desk)
    return { at: laptop, stolen: [desk], kit }
  },
  async 'nothing, but the keys are replaced on two computers'(home: Home) {
    const { desk, own } = home
    const office = await home.pc('Ana')
    await home.addOwn(office, own[0])
    await home.joinChoir(office)
    return replaceTwice(home, office, desk)
  },
  async 'nothing, but the keys are replaced on two computers that share no library of their own'(
    home: Home,
  ) {
    const office = await home.pc('Ana')
    // No library of their own tells these two of each other, so the desk has to vouch for the
    // office.
    await home.joinChoir(office, home.desk)
    return replaceTwice(home, office, home.desk)
  },
  async 'the approving computer'({ desk, laptop, own, kit }: Home) {
    // The laptop becomes the approving computer by means of the kit, and removes the desk as such.
    await takeOver(laptop, own[0], kit)
    return { at: laptop, stolen: [desk], kit: await remove(laptop, own[0], desk) }
  },
  async 'the approving computer, and the keys are replaced first'({ desk, laptop, own }: Home) {
    // Takes over with the kit of the new keys, not with the one from the start.
    await takeOver(laptop, own[0], await newKeys(laptop))
    return { at: laptop, stolen: [desk], kit: await remove(laptop, own[0], desk) }
  },
  async 'the kit'({ desk }: Home) {
    return { at: desk, stolen: [], kit: await newKeys(desk) }
  },
  async 'the kit, with which another computer had come in'(home: Home) {
    const { desk, own, kit: first } = home
    const office = await home.pc('Ana')
    // The office came in with the kit that is now stolen, so replacing the keys puts it in doubt.
    // The person says that it is theirs, and it has to stay in.
    await home.addOwn(office, own[0], first)
    const kit = await newKeys(desk)
    await sync(office)
    await sayMine(desk, 'doubtful-pc')
    return { at: desk, others: [office], stolen: [], kit }
  },
  async 'the kit, which the thief has used in the friend’s library'(home: Home) {
    const { desk, choir, kit } = home
    const thief = await home.pc('Thief')
    // The friend lets the thief in before the keys are replaced, so the thief's computer has to go
    // from there later, in `askFriend`.
    await restore(thief, choir, kit)
    await approveAll(home)
    return { at: desk, stolen: [thief], kit: await newKeys(desk) }
  },
  async 'the kit, which the thief has used'(home: Home) {
    const { desk, own, kit } = home
    const thief = await home.pc('Thief')
    await restore(thief, own[0], kit)
    await sync(desk)
    // The thief came into the personal library with the kit, so the desk takes over the approving
    // with new keys before it removes them.
    await takeOver(desk, own[0], await newKeys(desk))
    return { at: desk, stolen: [thief], kit: await remove(desk, own[0], thief) }
  },
  async 'the approving computer and the kit'({ desk, laptop, own }: Home) {
    // The first kit is gone with the desk, so the laptop makes one from new keys and works through
    // the second library.
    const kit = await newKeys(laptop)
    await takeOver(laptop, own[1], kit)
    return { at: laptop, stolen: [desk], kit: await remove(laptop, own[1], desk) }
  },
  async 'both computers'(home: Home) {
    const { desk, laptop, own, kit } = home
    const at = await home.pc('Ana')
    for (const library of own) await restore(at, library, kit)
    // Of the two removals, only the kit of the second is kept.
    await remove(at, own[0], desk)
    // The thief gets these keys, and asks the friend to take them.
    for (const pc of [at, laptop, laptop]) await sync(pc)
    return { at, stolen: [desk, laptop], kit: await remove(at, own[0], laptop) }
  },
  async 'both computers, and the second library comes back last'(home: Home) {
    const { desk, laptop, own, kit } = home
    const at = await home.pc('Ana')
    await restore(at, own[0], kit)
    await remove(at, own[0], laptop)
    const newest = await remove(at, own[0], desk)
    // This library was not there during the removals, and is restored with a kit that was made
    // after them.
    await restore(at, own[1], newest)
    return { at, stolen: [desk, laptop], kit: newest }
  },
} satisfies Record<string, (home: Home) => Promise<Outcome>>

/**
 * `satisfies` checks the functions and still keeps their names as literal types, so a misspelt
 * name doesn't compile.
 */
type Burglary = keyof typeof BURGLARIES
export const burglaries = Object.keys(BURGLARIES) as Burglary[]

/**
 * The order matters: contradicting lists show only after everybody has synced, and `askFriend` may
 * replace the kit in the outcome, which the checks then use. `checkOwner` writes the block that
 * the two checks after it look for.
 */
export async function playBurglary(name: Burglary) {
  const home = new Home()
  try {
    await home.moveIn()
    const outcome = await BURGLARIES[name](home)
    await everybodyLooks(home, outcome)
    await chooseLists(home, outcome)
    await askFriend(home, outcome)
    await everybodyLooks(home, outcome)
    await checkOwner(home, outcome)
    await checkThief(outcome)
    await checkKit(home, outcome)
  } finally {
    await home.moveOut()
  }
}

/** The thief first. */
async function everybodyLooks({ pcs }: Home, { stolen }: Outcome) {
  // The set keeps the order of insertion, so stolen computers go first and are not repeated when
  // `pcs` comes. The second round lets the early ones see what the later ones wrote.
  const everybody = new Set([...stolen, ...pcs])
  for (let round = 0; round < 2; round++) {
    for (const pc of everybody) await sync(pc)
  }
}

/** Where two lists contradict each other, the person knows which computer was stolen. */
async function chooseLists({ own }: Home, { at, stolen }: Outcome) {
  const codes = await Promise.all(stolen.map(async (pc) => approvalCode(await pc.deviceId())))
  for (const { id } of own) {
    if (!(await at.notices(id)).some(({ code }) => code === 'two-lists')) continue
    const lists = await at.ask('GET /libraries/:id/lists', { id })
    // Takes the list on which a stolen computer was removed. Entries in `removed` are matched by
    // the first four characters of the approval code.
    const { id: list } = lists.find(({ removed }) =>
      removed.some((pc) => codes.some((code) => pc.startsWith(code.slice(0, 4)))),
    )!
    await at.ask('POST /libraries/:id/lists/:list/choose', { id, list })
  }
}

/** Whoever asks for Ana is let in, in good faith. */
async function approveAll({ friend, choir: { id } }: Home) {
  const members = await friend.ask('GET /libraries/:id/members', { id })
  const ana = members.find((member) => member.name === 'Ana')!.memberId
  // An answer may settle the others.
  for (;;) {
    // Notices are read again after each answer, so a request that has been settled meanwhile isn't
    // answered twice.
    const notices = await friend.notices(id)
    const request = notices.find(({ code }) => code === 'join-request')
    if (!request) return
    // A request that asks for a reset is tied to the member who is already there, instead of
    // making a new one.
    const resetMember = request.data.detail === 'reset' ? { resetMember: ana } : {}
    await friend.ask(APPROVE, { id, deviceId: String(request.data.key) }, resetMember)
  }
}

/** The friend's library is the friend's to clear: they are told which computer goes, and approve the new keys. */
async function askFriend(home: Home, outcome: Outcome) {
  const { friend, choir } = home
  const { at, stolen } = outcome
  const { id } = choir
  const libraries = await at.ask('GET /libraries')
  // A computer that was set up after the theft doesn't have this library yet, and asks to join as
  // a member who lost every computer.
  if (!libraries.some((library) => library.id === id)) {
    const asking = { ...asked(choir), alreadyMember: true, lostEveryPc: true }
    await at.ask('POST /libraries/join', {}, asking)
  }
  const approve = async () => {
    await approveAll(home)
    await sync(at)
  }
  await approve()
  // The friend may take a while to remove anything.
  await everybodyLooks(home, outcome)
  // Already before the friend removes anything, the thief's computers must not have the person's
  // keys.
  await checkKeys(outcome)
  const gone: string[] = []
  for (const { code, data, message } of await at.notices(id)) {
    if (code !== 'lost-pc' && code !== 'doubtful-pc') continue
    assert.match(message, /ask Bob, its primary owner, to remove/i)
    // A notice names several computers in `keys`, or one in `key`.
    gone.push(...((data.keys ?? [data.key]) as string[]))
  }
  if (gone.length === 0) return
  const thiefs = await Promise.all(stolen.map((pc) => pc.deviceId()))
  // Only the thief's computers may be named here, as the friend removes whatever is on this list.
  assert.ok(gone.every((deviceId) => thiefs.includes(deviceId)))
  await friend.ask('POST /libraries/:id/devices/revoke', { id }, { deviceIds: gone })
  const told = await at.notices(id)
  // If the removal calls for new keys, the kit in the outcome is replaced, and the friend has to
  // approve once more.
  if (told.some(({ code }) => code === 'replace-keys')) outcome.kit = await newKeys(at)
  await approve()
}

async function checkOwner({ own, choir }: Home, { at, others = [], stolen, kit }: Outcome) {
  for (const pc of others) await pc.ask('POST /identity/kit-check', {}, { kit })
  const stolenIds = await Promise.all(stolen.map((pc) => pc.deviceId()))
  for (const { id } of [...own, choir]) {
    const members = await at.ask('GET /libraries/:id/members', { id })
    const { devices, keysRetired } = members.find((member) => member.name === 'Ana')!
    const inside = devices.filter(({ revoked }) => !revoked).map(({ deviceId }) => deviceId)
    assert.ok(inside.includes(await at.deviceId()), id)
    // Stolen computers may still be listed, but only as revoked.
    assert.ok(!stolenIds.some((deviceId) => inside.includes(deviceId)), `${id}: the thief is in`)
    assert.equal(keysRetired, false, id)
    // Written after the thief should be out. `checkThief` must not find it on a stolen computer,
    // and `checkKit` has to find it on a new one.
    await at.ask('POST /blocks', { libraryId: id }, { type: 'Task', name: 'secret', content: id })
    const toDo = (await at.notices(id)).filter(({ kind }) => kind === 'action')
    const problems = toDo.map(({ title }) => title)
    // Nothing may be left for the person to do. Comparing titles shows in a failure what is still
    // open.
    assert.deepEqual(problems, [], id)
  }
  // Leaves out the friend's library, where the friend approves.
  for (const { id } of own) {
    const { approving } = await at.ask('GET /libraries/:id/sync', { id })
    assert.equal(approving, true, `${id}: another computer approves`)
  }
}

async function checkThief(outcome: Outcome) {
  await checkKeys(outcome)
  for (const pc of outcome.stolen) {
    // `checkKeys` has synced each stolen computer just before, so new blocks would have had their
    // chance to arrive.
    const blocks = await pc.ask('GET /blocks')
    assert.ok(!blocks.some(({ name }) => name === 'secret'))
  }
}

/** No stolen computer could make a kit like the person's. */
async function checkKeys({ at, stolen, kit }: Outcome) {
  await at.ask('POST /identity/kit-check', {}, { kit })
  for (const pc of stolen) {
    await sync(pc)
    // Makes a kit on the stolen computer, as a thief could, and compares the identity in it with
    // the owner's.
    const { file } = await pc.ask('POST /identity/kit')
    assert.notEqual(file.personId, (kit.file as { personId: string }).personId)
  }
}

/** Whatever was backed up opens with the kit of its time, on a new computer too. */
async function checkBackups({ backups: folder, kit: first }: Home, pc: Pc, newest: KitInput) {
  const opens = (kit: KitInput) =>
    pc.until(async () => {
      const files = await pc.ask('GET /backup/files', { folder })
      const headers = files.map(({ fileName }) => readFileHeader(join(folder, fileName)))
      const personIds = (await Promise.all(headers)).map((header) => header?.personId)
      // Looks for a backup made under the identity of this kit; the headers are in the order of
      // `files`, so the index fits both. If there is none yet, it tries again.
      const at = personIds.indexOf((kit.file as { personId: string }).personId)
      if (at === -1) return false
      const asked = { folder, fileName: files[at].fileName, kit }
      return pc.ask('POST /backup/contents', {}, asked)
    })
  await opens(first)
  await opens(newest)
}

/** With it the person starts on a new computer, if ever they lose the others. */
async function checkKit(home: Home, { at, kit }: Outcome) {
  const later = await home.pc('Ana')
  // Backups were set up on the desk alone. If the person is now on another computer, no backup
  // with the newest kit is to be expected, and the first kit is checked twice.
  await checkBackups(home, later, at === home.desk ? kit : home.kit)
  for (const library of home.own) {
    // The kit alone has to get the computer in, with no approval by another one.
    assert.equal((await restore(later, library, kit)).approved, true)
    await later.until(async () => {
      await sync(later)
      const blocks = await later.ask('GET /blocks', { libraryId: library.id })
      return blocks.some(({ name }) => name === 'secret')
    })
  }
}

/**
 * Burglaries, played with whole back ends: a person has a desk and a laptop with a library of their own, a
 * team library that they founded and a friend's, and a kit. Some of it is stolen, and they do what the guide
 * says. Then they are in everywhere, and the thief reads nothing new.
 */

import assert from 'node:assert/strict'
import type { Pc } from '../../support/pc.ts'
import {
  askFriend,
  checkKit,
  checkOwner,
  checkThief,
  chooseLists,
  everybodyLooks,
  type Outcome,
} from './aftermath.ts'
import {
  asked,
  kitMadeOn,
  newKeys,
  putOut,
  remove,
  restore,
  sayFound,
  sayMine,
  sync,
  takeOver,
} from './buttons.ts'
import { APPROVE, Home, joinAgain, PERSONAL } from './home.ts'

/** What was stolen, and the guide's steps in one order and another. */
const BURGLARIES = {
  // The laptop is removed in `own[0]` alone. `checkOwner` still wants it out of both own libraries
  // and the choir, so the rest has to follow from this one press and from `askFriend`.
  async 'a laptop'({ desk, laptop, own }: Home) {
    return { at: desk, stolen: [laptop], kit: await remove(desk, own[0], laptop) }
  },
  async 'a laptop, and the keys are replaced first'({ desk, laptop, own }: Home) {
    // This kit is dropped, as `remove` replaces the keys once more. The outcome must carry the
    // newest kit, because `checkKit` restores from it.
    await newKeys(desk)
    return { at: desk, stolen: [laptop], kit: await remove(desk, own[1], laptop) }
  },
  async 'a laptop, while another computer knows the team libraries alone'(home: Home) {
    const { desk, laptop, own } = home
    const office = await home.pc('Ana')
    await home.addOwn(office, own[1])
    // Nobody vouches for the office in the choir, so it must have the person's keys by then: the
    // desk syncs, then the office.
    await sync(desk)
    await sync(office)
    await home.joinChoir(office)
    return { at: desk, stolen: [laptop], kit: await remove(desk, own[0], laptop) }
  },
  async 'a laptop that deletes a library before its cloud folder has caught up'(home: Home) {
    const { desk, laptop, own } = home
    await home.cutOff(laptop)
    for (const library of own) await takeOver(laptop, library, await kitMadeOn(laptop))
    await laptop.ask('POST /libraries/:id/delete-for-everyone', { id: own[1].id })
    // The desk removes the laptop before `catchUp`. Until then the laptop's work on the own
    // libraries lies in the copied folders, so neither computer knows there what the other did.
    const kit = await remove(desk, own[0], laptop)
    await home.catchUp(laptop)
    return { at: desk, stolen: [laptop], kit }
  },
  async 'a laptop that also removes the desk there'(home: Home) {
    const { desk, laptop, own } = home
    await home.cutOff(laptop)
    for (const library of own) await takeOver(laptop, library, await kitMadeOn(laptop))
    // Desk and laptop each remove the other, unseen. Where that shows as `two-lists`,
    // `chooseLists` picks the list that removed the stolen computer.
    await putOut(laptop, own[0], desk)
    const kit = await remove(desk, own[0], laptop)
    await home.catchUp(laptop)
    return { at: desk, stolen: [laptop], kit }
  },
  async 'a laptop, with which the thief let one of theirs into the friend’s library'(home: Home) {
    const { desk, laptop, own, choir } = home
    const thief = await home.pc('Thief')
    await restore(thief, choir, await kitMadeOn(laptop))
    await home.approveAll()
    // `remove` asserts that the thief's computer is among the doubtful ones, so the desk has to
    // hear of it first.
    await sync(desk)
    return { at: desk, stolen: [laptop, thief], kit: await remove(desk, own[0], laptop, [thief]) }
  },
  async 'a laptop, and the friend’s library is joined again before it goes there'(home: Home) {
    const { desk, laptop, own, choir } = home
    const kit = await remove(desk, own[0], laptop)
    await desk.ask('DELETE /libraries/:id', { id: choir.id })
    // The request stays open here. `approveAll` in `askFriend` answers it.
    await desk.ask('POST /libraries/join', {}, { ...asked(choir), alreadyMember: true })
    return { at: desk, stolen: [laptop], kit }
  },
  async 'a laptop, on which the thief then replaces the keys'(home: Home) {
    const { desk, laptop, own } = home
    const kit = await remove(desk, own[0], laptop)
    // The friend answers what is open before the thief's turn, so the laptop's new keys come as a
    // separate request. The kit made there is the thief's and is dropped.
    await home.approveAll()
    await newKeys(laptop)
    return { at: desk, stolen: [laptop], kit }
  },
  async 'a laptop, on which the thief replaces the keys first'({ desk, laptop, own }: Home) {
    await newKeys(laptop)
    return { at: desk, stolen: [laptop], kit: await remove(desk, own[0], laptop) }
  },
  async 'a laptop with new keys, while another computer is in the friend’s library alone'(
    home: Home,
  ) {
    const { desk, laptop, own } = home
    const office = await home.pc('Ana')
    // The office is in none of the own libraries and has no keys of the person, so the desk
    // vouches for it.
    await home.joinChoir(office, desk)
    const kit = await remove(desk, own[0], laptop)
    await home.approveAll()
    await newKeys(laptop)
    await home.approveAll()
    for (const pc of [laptop, office]) await sync(pc)
    return { at: desk, others: [office], stolen: [laptop], kit }
  },
  async 'the approving computer, and the thief puts the owner out'(home: Home) {
    const { desk, laptop, own } = home
    for (const library of own) await putOut(desk, library, laptop)
    await newKeys(desk)
    const [removed] = await laptop.notices(PERSONAL)
    assert.match(removed.message, /My kit was stolen/)
    await laptop.ask('POST /libraries/:id/stop-syncing', { id: PERSONAL })
    const kit = await newKeys(laptop)
    // Both libraries are founded again in new folders and put into `home.own`, so the later checks
    // look at these and not at the ones the thief holds. The personal one keeps its id, which is
    // why its syncing was stopped before.
    await home.moveAway(laptop)
    await home.approveAll()
    await sync(laptop)
    // The thief replaces keys once more after the friend has let the laptop's new ones in. That
    // must not bring the desk back.
    await newKeys(desk)
    return { at: laptop, stolen: [desk], kit }
  },
  async 'the approving computer, and the thief puts out all others'(home: Home) {
    const { desk, laptop, own, choir } = home
    const office = await home.pc('Ana')
    for (const library of own) await home.addOwn(office, library)
    await home.joinChoir(office)
    // Four removals: office and laptop, from each of the two own libraries.
    for (const library of own) for (const pc of [office, laptop]) await putOut(desk, library, pc)
    for (const pc of [laptop, office]) {
      await sync(pc)
      await pc.ask('POST /libraries/:id/stop-syncing', { id: PERSONAL })
      await pc.ask('DELETE /libraries/:id', { id: own[1].id })
    }
    const kit = await newKeys(laptop)
    await home.moveAway(laptop)
    // `home.own` and not `own`: `moveAway` has put a new array there, while `own` still holds the
    // old folders.
    await office.ask('POST /libraries/join', {}, { ...asked(home.own[0]), alreadyMember: true })
    await laptop.notices(PERSONAL)
    const request = { id: PERSONAL, deviceId: await office.deviceId() }
    await laptop.ask(APPROVE, request, { asMine: true })
    // Each of the two has to say that the other isn't lost, since `sayFound` answers the notice on
    // one computer only.
    for (const [pc, other] of [
      [laptop, office],
      [office, laptop],
    ]) {
      await pc.notices(choir.id)
      await sayFound(pc, other)
    }
    return { at: laptop, others: [office], stolen: [desk], kit }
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
    await home.joinChoir(office, home.desk)
    return replaceTwice(home, office, home.desk)
  },
  async 'nothing, but the friend removes a laptop that has left their library'(home: Home) {
    const { desk, laptop, friend, choir } = home
    await laptop.ask('DELETE /libraries/:id', { id: choir.id })
    await putOut(friend, choir, laptop)
    await sync(desk)
    // Nothing was stolen, so a `lost-pc` notice left open in the choir would fail `askFriend`: it
    // accepts such notices about stolen computers only.
    await sayFound(desk, laptop)
    return { at: desk, others: [laptop], stolen: [], kit: await newKeys(desk) }
  },
  async 'the approving computer'({ desk, laptop, own, kit }: Home) {
    // The laptop takes over `own[0]` alone, yet `checkOwner` wants it to approve in both own
    // libraries.
    await takeOver(laptop, own[0], kit)
    return { at: laptop, stolen: [desk], kit: await remove(laptop, own[0], desk) }
  },
  async 'the approving computer, which had let in all others'(home: Home) {
    const { desk, laptop, own, kit } = home
    const office = await home.pc('Ana')
    for (const library of own) await home.addOwn(office, library)
    await home.joinChoir(office)
    await takeOver(laptop, own[0], kit)
    const newest = await remove(laptop, own[0], desk)
    // `sayMine` presses nothing, and doesn't fail, where there is no such notice. So the office
    // syncs first, to hear of the laptop's new keys.
    await sync(office)
    await sayMine(office, 'new-kit-elsewhere')
    return { at: laptop, others: [office], stolen: [desk], kit: newest }
  },
  async 'the approving computer, and the keys are replaced first'({ desk, laptop, own }: Home) {
    // The new kit is made before `takeOver` is called, so the laptop takes over with that one and
    // not with `home.kit`. `remove` then makes the kit that counts.
    await takeOver(laptop, own[0], await newKeys(laptop))
    return { at: laptop, stolen: [desk], kit: await remove(laptop, own[0], desk) }
  },
  async 'the kit'({ desk }: Home) {
    return { at: desk, stolen: [], kit: await newKeys(desk) }
  },
  async 'the kit, with which another computer had come in'(home: Home) {
    const { desk, own, kit: first } = home
    const office = await home.pc('Ana')
    await home.addOwn(office, own[0], first)
    const kit = await newKeys(desk)
    await sync(office)
    // The office came in with the stolen kit, so the desk is asked about it, as it would be about
    // a thief.
    await sayMine(desk, 'doubtful-pc')
    return { at: desk, others: [office], stolen: [], kit }
  },
  async 'the kit, which is replaced on a computer that came with it into the friend’s library alone'(
    home: Home,
  ) {
    const { desk, choir } = home
    const office = await home.pc('Ana')
    await restore(office, choir, home.kit)
    await home.approveAll()
    await sync(office)
    const kit = await newKeys(office)
    await home.approveAll()
    await sync(desk)
    // The kit that counts was made on the office, so the desk has to accept it: `checkOwner`
    // leaves no action open there.
    await sayMine(desk, 'new-kit-elsewhere')
    return { at: desk, others: [office], stolen: [], kit }
  },
  async 'the kit, which the thief has used in the friend’s library'(home: Home) {
    const { desk, choir, kit } = home
    const thief = await home.pc('Thief')
    await restore(thief, choir, kit)
    await home.approveAll()
    // New keys don't put the thief out of the choir. That is left to `askFriend`, where the friend
    // removes the computers named in the notices.
    return { at: desk, stolen: [thief], kit: await newKeys(desk) }
  },
  async 'the kit, which the thief has used'(home: Home) {
    const { desk, own, kit } = home
    const thief = await home.pc('Thief')
    await restore(thief, own[0], kit)
    await sync(desk)
    // The thief has restored this library with the old kit, so the desk takes it back with a new
    // one before it removes them.
    await takeOver(desk, own[0], await newKeys(desk))
    return { at: desk, stolen: [thief], kit: await remove(desk, own[0], thief) }
  },
  async 'the approving computer and the kit'({ desk, laptop, own }: Home) {
    const kit = await newKeys(laptop)
    await takeOver(laptop, own[1], kit)
    return { at: laptop, stolen: [desk], kit: await remove(laptop, own[1], desk) }
  },
  async 'both computers'(home: Home) {
    const { desk, laptop, own, kit } = home
    const at = await home.pc('Ana')
    for (const library of own) await restore(at, library, kit)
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
    // The second library comes back with a kit it has never seen: `kit` was replaced when the
    // laptop went, and again when the desk went, which gave `newest`.
    await restore(at, own[1], newest)
    return { at, stolen: [desk, laptop], kit: newest }
  },
  async 'nothing, but a friend poses as the owner in another team'(home: Home) {
    const { desk, laptop, own } = home
    const { owner, posing, team, memberId } = await home.meetPoser()
    await joinAgain(laptop, team, owner, posing)
    const ids = { id: team.id, memberId }
    await owner.ask('PATCH /libraries/:id/members/:memberId', ids, { role: 'owner' })
    await owner.ask('POST /libraries/:id/members/:memberId/transfer', ids)
    for (const pc of [laptop, posing, laptop]) await sync(pc)
    const kit = await newKeys(desk)
    // They take turns, so that each gets to see what the other wrote after its last sync.
    for (const pc of [laptop, posing, laptop, posing]) await sync(pc)
    const thief = await home.pc('Thief')
    const made = await kitMadeOn(posing)
    for (const library of own) {
      const asking = { ...asked(library), kit: made }
      // A kit made on the posing computer must open none of the owner's libraries; `refusal`
      // expects the request to be turned down.
      await thief.refusal('POST /libraries/restore', {}, asking)
    }
    return { at: desk, others: [laptop], stolen: [posing], kit }
  },
  async 'nothing, but a new computer joins the team of such a friend first'(home: Home) {
    const { desk, own } = home
    const { owner, posing, team } = await home.meetPoser()
    const office = await home.pc('Ana')
    await joinAgain(office, team, owner, posing)
    const kit = await newKeys(desk)
    await newKeys(posing)
    await owner.notices(team.id)
    const request = { id: team.id, deviceId: await posing.deviceId() }
    await owner.ask(APPROVE, request, {})
    await sync(office)
    for (const library of own) await home.addOwn(office, library)
    const [{ id }] = own
    const handOver = async (from: Pc, to: Pc) => {
      const deviceId = await to.deviceId()
      await from.ask('POST /libraries/:id/approving-pc', { id }, { deviceId })
      // The receiver syncs on both sides of the giver, so each sees the other's part of the
      // handover.
      for (const pc of [to, from, to]) await sync(pc)
    }
    await handOver(desk, office)
    // Approval goes from desk to office and back, because `checkOwner` wants `at`, the desk, to be
    // the one that approves.
    await handOver(office, desk)
    return { at: desk, others: [office], stolen: [posing], kit }
  },
  async 'nothing, but a new computer joins the team of such a friend, and one of the owner’s alone'(
    home: Home,
  ) {
    const { desk, own } = home
    const { owner, posing, team } = await home.meetPoser()
    const office = await home.pc('Ana')
    await joinAgain(office, team, owner, posing)
    await home.addOwn(office, own[1])
    for (const pc of [desk, office]) await sync(pc)
    const kit = await newKeys(office)
    await owner.notices(team.id)
    // Only the office's request is approved, by its device id. The posing computer syncs
    // afterwards and may react to the new keys.
    await owner.ask(APPROVE, { id: team.id, deviceId: await office.deviceId() }, {})
    for (const pc of [office, posing, desk]) await sync(pc)
    await sayMine(desk, 'new-kit-elsewhere')
    return { at: desk, others: [office], stolen: [posing], kit }
  },
} satisfies Record<string, (home: Home) => Promise<Outcome>>

type Burglary = keyof typeof BURGLARIES
/**
 * The order of the keys above gives each burglary its number, so one added in the middle shifts
 * those after it.
 */
export const burglaries = Object.keys(BURGLARIES) as Burglary[]

/**
 * `first` counts from 1 and must not be less, as `slice` takes a negative start from the end. With
 * `count` 3 and `first` 4 it plays `slice(3, 6)`, numbers 4 to 6; if the second of them fails, the
 * error says 4 + 1 = 5. The first failure ends the run, and a range past the end plays fewer or
 * none.
 */
export async function proveBurglaries(count: number, first = 1) {
  for (const [index, name] of burglaries.slice(first - 1, first - 1 + count).entries()) {
    await playBurglary(name).catch((cause) => {
      throw new Error(`Burglary ${first + index} fails: ${name}`, { cause })
    })
  }
}

/**
 * Each step builds on the one before. All of them get the same `outcome` object, because
 * `askFriend` may put a newer kit into it. `checkOwner` must come before the last two checks: it
 * writes the `secret` blocks that `checkThief` must not find and `checkKit` waits for.
 */
export async function playBurglary(name: Burglary) {
  const home = new Home()
  // `moveIn` is inside the `try`, so computers that had started are stopped even if moving in
  // fails.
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

/** The friend answers the second one first. */
async function replaceTwice(
  { friend, choir: { id } }: Home,
  first: Pc,
  second: Pc,
): Promise<Outcome> {
  await sync(first)
  await newKeys(first)
  // The second computer's kit is the one that must hold in the end, on the first one too:
  // `checkOwner` tries it there.
  const kit = await newKeys(second)
  await sayMine(second, 'new-kit-elsewhere')
  await friend.notices(id)
  // `approveAll` would take the requests as it finds them, so they are approved by device id here
  // to fix the order.
  for (const pc of [second, first]) {
    await friend.ask(APPROVE, { id, deviceId: await pc.deviceId() }, {})
  }
  return { at: second, others: [first], stolen: [], kit }
}

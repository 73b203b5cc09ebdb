/**
 * Which of a member's computers are surely their person's, though a thief may have the person's keys: nothing
 * that a lost computer could have made proves it.
 */

import type { DeviceEntry, MemberEntry, MemberListRecord } from '../format/records.ts'
import { deviceIsCertified } from './certified.ts'
import { findDevice, identityRetired, type ListedDevice } from './record.ts'

/** A member's list, as one computer sees it. */
export type Viewpoint = {
  chain: readonly MemberListRecord[]
  member: MemberEntry
  /** This computer, if it is the member's. */
  device: DeviceEntry | null
  /** The person's computers that were lost. */
  lost: ReadonlySet<string>
  /** Those that the person has let into a library of their own, or has said to be theirs, on this one. */
  known: ReadonlySet<string>
  /** Keys and computers that are the person's, whatever this library says. */
  own: ReadonlySet<string>
}

/**
 * Whether the person's keys may pass between this computer and another one, in either direction. With those keys
 * anybody can bring a computer in: so once they were lost or replaced, that proves nothing. The person's word does.
 */
export function mayShareKeys(view: Viewpoint, other: DeviceEntry): boolean {
  const { chain, member, lost, known } = view
  if (lost.has(other.deviceId)) return false
  if (!deviceIsCertified(chain.at(-1)!.libraryId, member, other) || !isOfOwn(view, other)) {
    return false
  }
  if (isSurelyTheirs(view, other)) return true
  const isByPresentKeys = keysLettingIn(view, other) === member.identity.personId
  if (isByPresentKeys && !identityRetired(member)) return true
  return known.has(other.deviceId)
}

/**
 * Whoever owns a team can put others into a member's place. So a computer has to come from those that are the
 * person's, or to have had a certificate by keys of theirs.
 */
export function isOfOwn({ chain, member, own }: Viewpoint, other: DeviceEntry): boolean {
  const ways = waysIn(chain, other)
  const resets = [...member.formerIdentities.map(({ from }) => from), member.identity.since]
  const certified = resets.flatMap((version) =>
    [...ways].map((id) => findDevice(chain[version - 1], id)?.device.certificate?.personId ?? ''),
  )
  return !own.isDisjointFrom(ways) || certified.some((personId) => own.has(personId))
}

/** By which computers and keys one came in. */
export function waysIn(chain: Viewpoint['chain'], device: DeviceEntry): ReadonlySet<string> {
  const { ids, personId } = lettingIn({ chain, lost: new Set() }, device)
  return personId ? ids.add(personId) : ids
}

/** Whether the member's present keys may be a thief's: made on a lost computer, or on one that it has let in. */
export function areKeysLost(view: Viewpoint): boolean {
  return keyMakers(view).some(
    (maker) =>
      view.lost.has(maker.deviceId) ||
      (lettingIn(view, maker).isLost && !mayShareKeys(view, maker)),
  )
}

/** Whether the member's present keys were surely made by their person. */
export function areKeysTheirs(view: Viewpoint): boolean {
  return keyMakers(view).every((maker) => mayShareKeys(view, maker))
}

function keyMakers({ member }: Viewpoint): DeviceEntry[] {
  return member.devices.filter(
    ({ certificate }) => certificate?.personId === member.identity.personId,
  )
}

/** It has let this one in, or the reverse, or a third one both; or the member's first computer has. */
export function isSurelyTheirs(
  view: Pick<Viewpoint, 'chain' | 'device' | 'lost'>,
  other: DeviceEntry,
): boolean {
  const { ids, isFirst } = lettingIn(view, other)
  return isFirst || (view.device !== null && !lettingIn(view, view.device).ids.isDisjointFrom(ids))
}

/** The keys by which a computer came in, or else the one that has let it in. */
export function keysLettingIn(view: Viewpoint, device: DeviceEntry): string | null {
  return lettingIn({ ...view, lost: new Set() }, device).personId
}

export function isOwnLibrary({ chain, member }: Pick<Viewpoint, 'chain' | 'member'>): boolean {
  return chain.at(-1)!.primaryOwner === member.memberId
}

/**
 * A computer, the one that vouched for it, and so on, up to one that was lost. They are looked up as they came in:
 * new keys put a certificate into the voucher's place.
 */
function lettingIn({ chain, lost }: Pick<Viewpoint, 'chain' | 'lost'>, { deviceId }: DeviceEntry) {
  const ids = new Set<string>()
  let next: string | undefined = deviceId
  while (next && !ids.has(next) && !lost.has(next)) {
    ids.add(next)
    const approvedIn: number = findDevice(chain.at(-1)!, next)!.device.approvedIn
    const { member, device }: ListedDevice = findDevice(chain[approvedIn - 1], next)!
    next = device.voucher?.voucherDeviceId
    // Nobody else could have had keys there that came with it.
    const isFirst = member.identity.since === approvedIn
    if (!next) return { ids, isFirst, isLost: false, personId: device.certificate!.personId }
  }
  return { ids, isFirst: false, isLost: next !== undefined && lost.has(next), personId: null }
}

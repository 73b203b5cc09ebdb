/** Whether a record read from a folder has the form of one, before anything else is asked of it. */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { isHex64, isInt } from '../format/checks.ts'
import { deviceIdBinds, FORMAT, personIdBinds } from '../format/ids.ts'
import type { LibraryContext } from '../format/libraryFile.ts'
import { ROLES } from './record.ts'

/**
 * Every field stays unknown until a check has narrowed it. The casts further down stand on checks
 * that ran before them.
 */
type Unchecked = Record<string, unknown>

/** The first thing that is wrong, or null. The order of the checks decides what people read. */
export function shapeProblem(record: unknown, lib: LibraryContext): string | null {
  if (!isPlainObject(record) || record.format !== FORMAT || record.kind !== 'record') {
    return 'not a record'
  }
  if (record.libraryId !== lib.libraryId) return 'another library'
  // Each step runs only if the one before found nothing, and the later ones need that:
  // `membersProblem` walks `members` as an array and `tailProblem` takes the keyring apart, both
  // of which `bodyProblem` has established.
  return (
    headerProblem(record) ?? bodyProblem(record) ?? membersProblem(record) ?? tailProblem(record)
  )
}

function headerProblem(record: Unchecked): string | null {
  const { version, prev, createdAt, signature, primaryOwner, approvingDevice, closed } = record
  if (!isInt(version, 1)) return 'bad header'
  if (![prev, createdAt, signature, primaryOwner].every(isText)) return 'bad header'
  // Left out and null are both allowed and differ: without the field, `approvingDeviceOf` falls
  // back to the owner's earliest active computer, while null means there is none.
  if (approvingDevice !== undefined && !isTextOrNull(approvingDevice)) return 'bad header'
  // An open library leaves the field out; `false` is refused, so there is one way to say it.
  if (closed !== undefined && closed !== true) return 'bad header'
  return isSigner(record.signer) ? null : 'bad signer'
}

/** It names a computer or a person, and leaves the other out. */
function isSigner(signer: unknown): boolean {
  if (!isPlainObject(signer)) return false
  // Null counts as named, so `{ deviceId: 'a', personId: null }` names two and fails. Other code
  // tells the kinds of signer apart by `deviceId === undefined` alone.
  const named = [signer.deviceId, signer.personId].filter((id) => id !== undefined)
  return named.length === 1 && isText(named[0])
}

/**
 * Looks only at the outer form of the keyring; its chain and copies are left to `tailProblem`, so
 * problems with members are reported before those.
 */
function bodyProblem({ members, verified, keyring, private: sealed }: Unchecked): string | null {
  if (!Array.isArray(members) || !isPlainObject(verified)) return 'bad body'
  const isKeyring =
    isPlainObject(keyring) &&
    isInt(keyring.epoch, 1) &&
    isPlainObject(keyring.copies) &&
    Array.isArray(keyring.chain)
  if (!isKeyring) return 'bad keyring'
  const isSealed = isPlainObject(sealed) && isText(sealed.nonce) && isText(sealed.ciphertext)
  return isSealed ? null : 'bad private'
}

function membersProblem(record: Unchecked): string | null {
  const memberIds = new Set<unknown>()
  // One set for the whole list: a computer may stand under one member only, since `findDevice`
  // stops at the first match.
  const deviceIds = new Set<unknown>()
  for (const member of record.members as unknown[]) {
    if (!isPlainObject(member) || !isText(member.memberId)) return 'bad member'
    if (memberIds.has(member.memberId)) return 'bad member'
    memberIds.add(member.memberId)
    const problem = memberProblem(member, deviceIds)
    if (problem) return problem
  }
  return null
}

function memberProblem(member: Unchecked, deviceIds: Set<unknown>): string | null {
  const { role, addedIn, removedIn, identity, formerIdentities, devices } = member
  if (!ROLES.some((known) => known === role) || !isInt(addedIn, 1)) return 'bad member'
  // The field must be there, as null if the member is active. `memberIsActive` compares with null,
  // so a missing value would read as removed.
  if (!isIntOrNull(removedIn, 1)) return 'bad member'

  if (!isPlainObject(identity) || !isInt(identity.since, 1)) return 'bad identity'
  // The id is checked against the signing key alone, so the encryption key needs its own check
  // below.
  if (!personIdBinds(identity.personId, identity.signingPublicKey)) return 'id does not bind'
  if (!isText(identity.encryptionPublicKey)) return 'bad identity'

  if (!Array.isArray(formerIdentities) || !Array.isArray(devices)) return 'bad member'
  for (const former of formerIdentities) {
    // An entry may be anything, even null; `?.` turns that into an id that doesn't bind. Past this
    // line it can be read without `?.`.
    if (!personIdBinds(former?.personId, former?.signingPublicKey)) return 'id does not bind'
    if (!isInt(former.from, 1) || !isInt(former.through, 1)) return 'bad identity'
  }
  for (const device of devices) {
    // Tested before the computer's own fields, so a repeated one is a 'bad device' even if all
    // else about it is right.
    if (!isPlainObject(device) || deviceIds.has(device.deviceId)) return 'bad device'
    deviceIds.add(device.deviceId)
    const problem = deviceProblem(device)
    if (problem) return problem
  }
  return null
}

function deviceProblem(device: Unchecked): string | null {
  if (!deviceIdBinds(device.deviceId, device.signingPublicKey)) return 'id does not bind'
  if (!isText(device.encryptionPublicKey) || !isInt(device.approvedIn, 1)) return 'bad device'
  // Versions count from 1, but a line number may be 0. Null has to be written out in both, as for
  // `removedIn`.
  if (!isIntOrNull(device.revokedIn, 1) || !isIntOrNull(device.abandonedThrough, 0)) {
    return 'bad device'
  }
  // Exactly one of the two must be non-null. Both null fails, and so do both present; a missing
  // field counts as present here, so `voucher: undefined` beside a certificate fails too. What
  // they contain is not looked at.
  if ((device.certificate === null) === (device.voucher === null)) return 'device not certified'
  const { revokedAsLost } = device
  if (revokedAsLost === undefined) return null
  // Either left out or true, and true only on a revoked computer: `identityRetired` compares its
  // `revokedIn` with the version since which the keys are in use.
  return revokedAsLost === true && device.revokedIn !== null ? null : 'bad device'
}

function tailProblem(record: Unchecked): string | null {
  for (const [deviceId, boundary] of Object.entries(record.verified as Unchecked)) {
    // The hash must be in lower case: 64 characters of `AB` repeated are refused.
    const isBoundary = isPlainObject(boundary) && isInt(boundary.seq) && isHex64(boundary.hash)
    if (!isBoundary || deviceId === '') return 'bad verified'
  }
  const { epoch, chain, copies } = record.keyring as {
    epoch: number
    chain: unknown[]
    copies: Unchecked
  }
  // Every epoch after the first has one entry, in order. At epoch 3 the chain holds two: index 0
  // for epoch 2 and index 1 for epoch 3. A gap, a repeat or a swap fails on `index + 2`.
  if (chain.length !== epoch - 1) return 'bad keyring'
  const isChain = chain.every(
    (entry, index) =>
      isPlainObject(entry) &&
      entry.epoch === index + 2 &&
      isText(entry.nonce) &&
      isText(entry.wrappedPrevious),
  )
  // Only the type of a copy is checked, not whether it opens or whose id it stands under.
  return isChain && Object.values(copies).every(isText) ? null : 'bad keyring'
}

function isText(value: unknown): value is string {
  return typeof value === 'string'
}

function isTextOrNull(value: unknown): boolean {
  return value === null || isText(value)
}

/**
 * Undefined is not null and fails, so a field checked by this can't be left out.
 */
function isIntOrNull(value: unknown, minimum: number): boolean {
  return value === null || isInt(value, minimum)
}

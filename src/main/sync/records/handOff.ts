/**
 * How the person's keys come to another of their computers that is in a library on the word of a
 * first one: sealed to it, in a file that goes again once that computer has keys of its own.
 */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { textsOf } from '../../../shared/json/textsOf.ts'
import { expectNewKit } from '../../storage/identity.ts'
import { readCapped, removeFromFolder, writeToFolder } from '../folder/files.ts'
import type { PassContext } from '../folder/passContext.ts'
import { canonicalBytes } from '../format/canonical.ts'
import { fromB64, openSealed, sealTo, signValue, wipe } from '../format/crypto.ts'
import { FORMAT, type PersonKeys } from '../format/ids.ts'
import { encodeKeys, personKeysFromText, wipePerson } from '../format/keys.ts'
import { HANDOFF_FILE_RE, handoffPath, limits, VOUCHERS_DIR } from '../format/layout.ts'
import { isSignedBy } from '../format/proofs.ts'
import { readJson } from '../format/readJson.ts'
import type { DeviceEntry, MemberEntry } from '../format/records.ts'
import type { FolderLocation, ListedFile } from '../host.ts'
import { deviceIsCertified } from '../members/certified.ts'
import {
  deviceIsActive,
  findDevice,
  identityRetired,
  keysMadeAt,
  type ListedDevice,
} from '../members/record.ts'
import { areKeysLost, isOwnLibrary, mayShareKeys, type Viewpoint } from '../members/sharedKeys.ts'
import { heldDeviceId } from '../store/deviceKeys.ts'
import {
  areNewerThanHeld,
  heldKeysMade,
  keysFromTeams,
  newKeysToTell,
  noteKeysFromTeam,
  noteKeysMade,
  noteNewKeys,
} from '../store/newKeys.ts'
import { setPendingKit } from '../store/pendingKit.ts'
import {
  heldPersonId,
  isFormerPerson,
  loadPersonKeys,
  savePersonKeys,
} from '../store/personKeys.ts'
import { loadChain } from '../store/records.ts'
import { listSyncRows } from '../store/syncRow.ts'
import {
  findHomes,
  noteTeamsOfOthers,
  teamsOfOthers,
  viewpoint,
  viewpoints,
} from '../store/viewpoints.ts'

/** Writes and clears away what this computer hands to others of its person. */
export async function handOffIdentity(ctx: PassContext, me: ListedDevice) {
  const { location, device } = ctx
  if (!location || !ctx.writable || !deviceIsActive(me.member, me.device)) return
  const files = (await location.list(`${VOUCHERS_DIR}/`)).filter(
    ({ path }) => HANDOFF_FILE_RE.exec(path)?.[1] === device.deviceId,
  )
  const wanted = receivers(ctx, me)
  if (files.length === 0 && wanted.length === 0) return

  const person = loadPersonKeys()
  try {
    const isCurrent = person?.personId === me.member.identity.personId
    await writeHandOffs(ctx, me.member, files, isCurrent ? wanted : [], person)
  } finally {
    wipePerson(person)
  }
}

/**
 * The person's other computers whose place there no certificate of the present keys proves. Nobody gets any who is in
 * a library together with a lost computer, and would pass them on to it.
 */
function receivers({ chain, syncId }: PassContext, { member, device }: ListedDevice) {
  if (identityRetired(member)) return []
  const lacking = member.devices.filter(
    (other) =>
      other !== device &&
      other.revokedIn === null &&
      other.certificate?.personId !== member.identity.personId,
  )
  if (lacking.length === 0 || !deviceIsCertified(syncId, member, device)) return []
  const view = viewpoint(chain, { member, device })
  return lacking.filter(
    (other) => mayShareKeys(view, other) && !meetsLostComputer(member, other.deviceId, view.lost),
  )
}

/** Whether any library has a computer together with a lost one that this member's list doesn't tell of. */
function meetsLostComputer(
  member: MemberEntry,
  deviceId: string,
  lost: ReadonlySet<string>,
): boolean {
  const told = new Set(
    member.devices.filter(({ revokedAsLost }) => revokedAsLost).map((device) => device.deviceId),
  )
  return listSyncRows().some((row) => {
    const head = loadChain(row.library_id).at(-1)
    const listed = head && findDevice(head, deviceId)
    return (
      listed &&
      deviceIsActive(listed.member, listed.device) &&
      listed.member.devices.some(
        (other) =>
          other.revokedIn === null && lost.has(other.deviceId) && !told.has(other.deviceId),
      )
    )
  })
}

async function writeHandOffs(
  ctx: PassContext,
  { memberId }: MemberEntry,
  files: readonly ListedFile[],
  wanted: readonly DeviceEntry[],
  person: PersonKeys | null,
) {
  const missing = new Map(wanted.map((receiver) => [receiver.deviceId, receiver]))
  for (const { path } of files) {
    const receiver = HANDOFF_FILE_RE.exec(path)![2]
    if (!missing.has(receiver)) await removeFromFolder(ctx, path)
    else if ((await readHandOff(ctx.location!, path))?.personId === person?.personId) {
      missing.delete(receiver)
    }
  }
  if (!person) return
  for (const { deviceId, encryptionPublicKey } of missing.values()) {
    const told = { ...encodeKeys(person), teamsOfOthers: teamsOfOthers() }
    const text = Buffer.from(JSON.stringify(told))
    const sealed = sealTo(text, fromB64(encryptionPublicKey))
    wipe(text)
    const handOff = signValue(
      {
        format: FORMAT,
        kind: 'identity-handoff',
        libraryId: ctx.syncId,
        memberId,
        voucherDeviceId: ctx.device.deviceId,
        deviceId,
        personId: person.personId,
        sealed,
        createdAt: ctx.now().toISOString(),
      },
      ctx.device.signPrivateKey,
    )
    const path = handoffPath(ctx.device.deviceId, deviceId)
    await writeToFolder(ctx, path, canonicalBytes(handOff), 'replace')
  }
}

/** Takes the person's present keys from a file for this computer, unless it has them. */
export async function receiveIdentityHandoff(ctx: PassContext, me: ListedDevice) {
  const { location, device } = ctx
  const { member } = me
  if (!location) return
  const files = (await location.list(`${VOUCHERS_DIR}/`)).filter(
    ({ path }) => HANDOFF_FILE_RE.exec(path)?.[2] === device.deviceId,
  )
  const held = heldPersonId()
  if (files.length === 0 || !needsKeys(ctx, member, held)) return
  const view = viewpoint(ctx.chain, me)
  if (areKeysLost(view)) return
  for (const { path } of files) {
    const handOff = await readHandOff(location, path)
    const person = handOff && openHandOff(ctx, view, path, handOff)
    if (!person) continue
    try {
      if (person.personId !== member.identity.personId) continue
      // The pass of another library may have brought others meanwhile.
      if (heldPersonId() !== held) return
      savePersonKeys(person)
      const madeAt = keysMadeAt(ctx.chain.at(-1)!, member)
      if (findHomes().size === 0) noteKeysFromTeam(person.personId)
      if (madeAt) noteKeysMade({ personId: person.personId, madeAt, here: false })
      if (held) noteReplaced(ctx, member, held, HANDOFF_FILE_RE.exec(path)![1])
      return
    } finally {
      wipePerson(person)
    }
  }
}

/**
 * In a team's library, a computer's own keys stay, unless another one of the person's has made newer ones. In the
 * personal one there is one person with one set: those that were here go on opening older backups.
 */
function needsKeys(
  { libraryId, lib, chain }: PassContext,
  member: MemberEntry,
  held: string | null,
): boolean {
  const { identity, formerIdentities } = member
  if (!held || formerIdentities.some(({ personId }) => personId === held)) return true
  if (held === identity.personId || isFormerPerson(identity.personId)) return false
  if (areFromElsewhere(libraryId, held)) return true
  const head = chain.at(-1)!
  // It may not have heard yet of those that replaced its own here.
  const areBothNew = heldKeysMade(held) !== null && keysMadeAt(head, member) !== null
  return newKeysToTell(libraryId) || areBothNew
    ? areNewerThanHeld(head, member, held)
    : lib.personal
}

/** A team has brought the keys that are held here, and this library is the person's own. */
function areFromElsewhere(libraryId: string, held: string): boolean {
  return keysFromTeams().has(held) && findHomes().has(libraryId)
}

/**
 * The person's other libraries hear of the keys from here. New ones are told by the computer that they came from
 * wherever that one is: two that tell would get into each other's way.
 */
function noteReplaced(ctx: PassContext, member: MemberEntry, held: string, senderId: string) {
  const areNew =
    member.formerIdentities.some(({ personId }) => personId === held) ||
    !(ctx.lib.personal || areFromElsewhere(ctx.libraryId, held))
  const deviceId = heldDeviceId()
  for (const { library_id: libraryId } of listSyncRows()) {
    const head = loadChain(libraryId).at(-1)
    const me = head && deviceId ? findDevice(head, deviceId) : null
    if (me?.member.identity.personId !== held) continue
    const isTold = me.member.devices.some(
      (other) => other.deviceId === senderId && other.revokedIn === null,
    )
    if (!isTold || !areNew) noteNewKeys(libraryId, 'received')
  }
  if (areNew) return
  // The kit that was made here is for the former keys alone.
  setPendingKit(null)
  expectNewKit()
}

/**
 * Whoever shares a library of the person's own with this computer tells it there. In somebody else's, it may not
 * have heard yet that a computer was lost.
 */
function tellsAtHome(view: Viewpoint, senderId: string): boolean {
  if (isOwnLibrary(view)) return false
  return viewpoints(view.lost)
    .values()
    .filter(isOwnLibrary)
    .some(({ member }) =>
      member.devices.some(({ deviceId, revokedIn }) => deviceId === senderId && revokedIn === null),
    )
}

type HandOff = Record<string, unknown>

async function readHandOff(location: FolderLocation, path: string): Promise<HandOff | null> {
  const bytes = await readCapped(location, path, limits.voucherBytes)
  const handOff = typeof bytes === 'string' ? null : readJson(bytes)
  return isPlainObject(handOff) ? handOff : null
}

function openHandOff(
  { syncId, device }: PassContext,
  view: Viewpoint,
  path: string,
  handOff: HandOff,
): PersonKeys | null {
  const { member } = view
  const senderId = HANDOFF_FILE_RE.exec(path)![1]
  const sender = member.devices.find(({ deviceId }) => deviceId === senderId)
  const isForUs =
    handOff.kind === 'identity-handoff' &&
    handOff.libraryId === syncId &&
    handOff.deviceId === device.deviceId &&
    handOff.voucherDeviceId === senderId &&
    handOff.memberId === member.memberId &&
    handOff.personId === member.identity.personId
  const isFromOwn =
    sender !== undefined &&
    deviceIsActive(member, sender) &&
    isSignedBy(handOff, sender.signingPublicKey) &&
    mayShareKeys(view, sender) &&
    !tellsAtHome(view, senderId)
  if (!isForUs || !isFromOwn) return null

  const opened = openSealed(handOff.sealed, device)
  try {
    if (!opened) return null
    const text = new TextDecoder().decode(opened)
    const told = parseJson(text)
    // Older versions say nothing of them.
    if (isPlainObject(told)) noteTeamsOfOthers(textsOf(told.teamsOfOthers))
    return personKeysFromText(text)
  } finally {
    wipe(opened)
  }
}

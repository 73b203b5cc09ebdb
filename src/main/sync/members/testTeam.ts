/** Member lists for tests: real keys, real signatures, and versions as the application makes them. */

import { randomUUID } from 'node:crypto'
import { canonicalBytes } from '../format/canonical.ts'
import { sign } from '../format/crypto.ts'
import {
  type DeviceKeys,
  deviceIdOf,
  devicePublic,
  identityPublic,
  type PersonKeys,
} from '../format/ids.ts'
import { newKeyPairs, newPersonKeys } from '../format/keys.ts'
import type { LibraryContext } from '../format/libraryFile.ts'
import { makeCertificate, makeVoucher } from '../format/proofs.ts'
import type { MemberListRecord, RecordPrivate, VerifiedBoundary } from '../format/records.ts'
import { applyOps, deviceEntry } from './applyOps.ts'
import { buildVersion, type VersionSigner } from './buildVersion.ts'
import type { EpochKeys } from './epochKeys.ts'
import type { MemberListOp } from './operations.ts'
import { identityEntry } from './record.ts'

/**
 * The member id is random and doesn't depend on the keys, so a person keeps it when resetIdentity
 * gives them new ones. foundLibrary and addMember enter just pcs[0]; a further computer comes in
 * through attachPc.
 */
export type TestPerson = { memberId: string; keys: PersonKeys; pcs: DeviceKeys[] }

/** A version, and what its signer knows after signing it. */
export type TestVersion = {
  record: MemberListRecord
  /**
   * The next version is built from these keys and from the private part, so tests hand a version
   * on whole to nextVersion.
   */
  epochKeys: EpochKeys
  private: RecordPrivate
}

export function newPc(): DeviceKeys {
  const keys = newKeyPairs()
  return { deviceId: deviceIdOf(keys.signPublicKey), ...keys }
}

/**
 * foundLibrary and addMember read pcs[0], so a person who is to join a library needs at least one
 * computer.
 */
export function newPerson(pcs = 1): TestPerson {
  return { memberId: randomUUID(), keys: newPersonKeys(), pcs: Array.from({ length: pcs }, newPc) }
}

/** A library of this person, with their first computer. */
export function foundLibrary(owner: TestPerson, personal = false) {
  const { personId, signingPublicKey } = identityPublic(owner.keys)
  const lib: LibraryContext = {
    libraryId: randomUUID(),
    creator: { personId, signingPublicKey },
    personal,
  }
  const pc = devicePublic(owner.pcs[0])
  // The certificate is made for this library id, so the id has to be drawn first.
  const certificate = makeCertificate(owner.keys, pc, lib.libraryId)
  const privatePart: RecordPrivate = {
    libraryName: 'Team',
    displayNames: { [owner.memberId]: 'Ana' },
    settings: {
      aiAppAccess: 'read-only',
      attachmentMaxBytes: 1000,
      aiRunsPerPersonPerHour: null,
      roleDefaults: { invite: 'editor' },
      aiAppChangesPerHour: null,
    },
  }
  const { version, epochKeys } = buildVersion({
    lib,
    prev: null,
    signer: byPc(owner.pcs[0]),
    primaryOwner: owner.memberId,
    approvingDevice: pc.deviceId,
    members: [
      {
        memberId: owner.memberId,
        role: 'owner',
        addedIn: 1,
        removedIn: null,
        identity: identityEntry(identityPublic(owner.keys), 1),
        formerIdentities: [],
        devices: [deviceEntry(pc, 1, { certificate, voucher: null })],
      },
    ],
    epochKeys: new Map(),
    seen: new Map(),
    private: privatePart,
  })
  return { lib, first: { record: version, epochKeys, private: privatePart } }
}

/**
 * The result isn't judged here. A test can therefore build a version that wellFormed refuses, such
 * as a rename after the library was closed.
 */
export function nextVersion(
  lib: LibraryContext,
  previous: TestVersion,
  signer: VersionSigner,
  ops: MemberListOp[],
  seen: ReadonlyMap<string, VerifiedBoundary> = new Map(),
): TestVersion {
  // What was applied is kept out of the list that buildVersion gets. The rest still holds the
  // changed private part, which is returned below so that the next call starts from it.
  const { applied, ...list } = applyOps(previous.record, previous.private, ops, lib.personal)
  const { version, epochKeys } = buildVersion({
    ...list,
    lib,
    prev: previous.record,
    signer,
    epochKeys: previous.epochKeys,
    seen,
  })
  return { record: version, epochKeys, private: list.private }
}

export function byPc(pc: DeviceKeys): VersionSigner {
  return { kind: 'device', deviceId: pc.deviceId, signPrivateKey: pc.signPrivateKey }
}

export function byPerson({ keys }: TestPerson): VersionSigner {
  return { kind: 'person', personId: keys.personId, signPrivateKey: keys.signPrivateKey }
}

export function addMember(
  lib: LibraryContext,
  person: TestPerson,
  role: 'owner' | 'editor' | 'reader',
): MemberListOp {
  const device = devicePublic(person.pcs[0])
  return {
    type: 'add-member',
    memberId: person.memberId,
    role,
    identity: identityPublic(person.keys),
    device,
    certificate: makeCertificate(person.keys, device, lib.libraryId),
    displayName: 'Ben',
  }
}

/** Certified by the person, or vouched for by another of their computers. */
export function attachPc(
  lib: LibraryContext,
  person: TestPerson,
  pc: DeviceKeys,
  voucher: DeviceKeys | null = null,
): MemberListOp {
  const device = devicePublic(pc)
  // One of the two proofs is filled in and the other is null, depending on whether a voucher was
  // given.
  return {
    type: 'attach-device',
    memberId: person.memberId,
    device,
    certificate: voucher ? null : makeCertificate(person.keys, device, lib.libraryId),
    voucher: voucher && makeVoucher(voucher, person.memberId, device, lib.libraryId),
  }
}

/** The person gets new keys, and the computer a certificate by them. */
export function resetIdentity(
  lib: LibraryContext,
  person: TestPerson,
  keys: PersonKeys,
  pc: DeviceKeys,
): MemberListOp {
  // The person passed in keeps their old keys. To sign with the new ones later, a test makes a
  // copy such as { ...ana, keys }.
  const device = devicePublic(pc)
  return {
    type: 'reset-identity',
    memberId: person.memberId,
    identity: identityPublic(keys),
    device,
    certificate: makeCertificate(keys, device, lib.libraryId),
    revokeOthers: false,
  }
}

/**
 * Values by their place, such as "members.1.role"; undefined removes what is there, and a function
 * works on it.
 */
export type Patch = Record<string, unknown>
type Place = { [name: string]: Place }

/** What a modified application could write: a changed record with a true signature. */
export function patchRecord(
  record: MemberListRecord,
  patch: Patch,
  signer: VersionSigner,
): MemberListRecord {
  // The clone keeps the given record unchanged, so many cases can patch the same one. The
  // signature is taken out because the new one covers the record without it.
  const { signature: _signature, ...patched } = structuredClone(record)
  patched.signer =
    signer.kind === 'device' ? { deviceId: signer.deviceId } : { personId: signer.personId }
  // Paths are applied in the order in which they were written, so a later one can reach into a
  // value that an earlier one has put there: "members.1.identity" first, then
  // "members.1.identity.since".
  for (const [path, value] of Object.entries(patch)) {
    const names = path.split('.')
    const last = names.pop()!
    // Every name but the last has to exist already, or the walk throws. The last may be new:
    // "members.4" adds a fifth entry to a list of four.
    const place = names.reduce((parent, name) => parent[name], patched as unknown as Place)
    if (value === undefined) delete place[last]
    else if (typeof value === 'function') place[last] = value(place[last])
    else place[last] = structuredClone(value) as Place
  }
  // Signing comes after all patches. The key is taken from the signer apart from its id, so a
  // signer with one computer's id and another's key yields a signature that doesn't fit.
  return { ...patched, signature: sign(canonicalBytes(patched), signer.signPrivateKey) }
}

/**
 * A version of the member list, as it lies in a file of its own. Its hash is over the canonical
 * text of the value, names the file, and stands in the next version: so the versions are a chain.
 *
 * A record read from a folder stays the value that was parsed: null and absent differ in its hash.
 * Until `wellFormed` has passed it, nothing of its type can be relied on. Its maps have ids from
 * outside as names, so they are asked with `Object.hasOwn`.
 */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import type { AiAppAccess, LibraryRole } from '../../../shared/items.ts'
import { canonicalBytes, MalformedError } from './canonical.ts'
import { hashHex } from './crypto.ts'
import type { DevicePublic, FORMAT, PersonPublic } from './ids.ts'
import { RECORD_FILE_RE, recordFileName } from './layout.ts'
import type { DeviceCertificate, DeviceVoucher } from './proofs.ts'
import { readJson } from './readJson.ts'

export type MemberListRecord = {
  format: typeof FORMAT
  kind: 'record'
  /** The library's id in its folder. */
  libraryId: string
  /** From 1, one more in each. */
  version: number
  prev: string
  createdAt: string
  signer: RecordSigner
  primaryOwner: string
  /** Null: the primary owner has no active computer. Absent: their earliest one. */
  approvingDevice?: string | null
  /** The library was deleted for everyone; nothing follows. */
  closed?: true
  /** Everybody who was ever in it, in the order of their coming. */
  members: MemberEntry[]
  /** By device id. */
  verified: Record<string, VerifiedBoundary>
  keyring: Keyring
  private: { nonce: string; ciphertext: string }
  signature: string
}

/** The primary owner signs: with a computer's key, or with their own. */
export type RecordSigner =
  { deviceId: string; personId?: undefined } | { personId: string; deviceId?: undefined }

export type MemberEntry = {
  memberId: string
  role: LibraryRole
  addedIn: number
  /** Null while the person is a member. */
  removedIn: number | null
  identity: IdentityEntry
  /** Oldest first. */
  formerIdentities: FormerIdentity[]
  /** In the order of their approval; none ever disappears. */
  devices: DeviceEntry[]
}

export type IdentityEntry = PersonPublic & { since: number }

/** `through` is the last version in which it was the member's. */
type FormerIdentity = PersonPublic & { from: number; through: number }

export type DeviceEntry = DevicePublic & {
  /** One of the two proofs, never both. */
  certificate: DeviceCertificate | null
  voucher: DeviceVoucher | null
  approvedIn: number
  revokedIn: number | null
  /** The number through which nobody waits any more for lines of this revoked computer. */
  abandonedThrough: number | null
  /** Its keys may be in other hands. */
  revokedAsLost?: true
}

/** How far a computer's lines were read when the record was signed: every computer holds these. */
export type VerifiedBoundary = { seq: number; hash: string }

export type Keyring = {
  epoch: number
  /** The key of this epoch, sealed to each person and computer that may read: by their id. */
  copies: Record<string, string>
  /** From epoch 2 on: the key of the epoch before, under that of its own. */
  chain: { epoch: number; nonce: string; wrappedPrevious: string }[]
}

/** What only members can read. */
export type RecordPrivate = {
  libraryName: string
  /** By member id. */
  displayNames: Record<string, string>
  settings: LibraryRecordSettings
}

export type LibraryRecordSettings = {
  aiAppAccess: AiAppAccess
  attachmentMaxBytes: number
  aiRunsPerPersonPerHour: null
  roleDefaults: { invite: LibraryRole }
  aiAppChangesPerHour: number | null
}

export function recordFileBytes(record: MemberListRecord): Uint8Array {
  return canonicalBytes(record)
}

/** A record never changes once it was read or signed, and each pass asks for the hash of all of them. */
const hashes = new WeakMap<MemberListRecord, string>()

export function versionHash(record: MemberListRecord): string {
  let hash = hashes.get(record)
  if (hash === undefined) {
    hash = hashHex(recordFileBytes(record))
    hashes.set(record, hash)
  }
  return hash
}

/** A record that was stored here, with the hash under which it was. */
export function readStoredRecord(bytes: Uint8Array, hash: string): MemberListRecord {
  const record: MemberListRecord = JSON.parse(new TextDecoder().decode(bytes))
  hashes.set(record, hash)
  return record
}

export function recordPath(record: MemberListRecord): string {
  return recordFileName(record.version, versionHash(record))
}

type RecordFile = { path: string; record: MemberListRecord; hash: string }

/** Null when the bytes aren't what the name says. Whether the record is sound is another question. */
export function parseRecordFile(path: string, bytes: Uint8Array): RecordFile | null {
  const name = RECORD_FILE_RE.exec(path)
  const value = readJson(bytes)
  if (!name || !isPlainObject(value)) return null
  const record = value as MemberListRecord
  const hash = hashOrNull(record)
  const isNamed = hash?.startsWith(name[2]) && record.version === Number(name[1])
  return isNamed ? { path, record, hash: hash! } : null
}

function hashOrNull(record: MemberListRecord): string | null {
  try {
    return versionHash(record)
  } catch (error) {
    if (error instanceof MalformedError) return null
    throw error
  }
}

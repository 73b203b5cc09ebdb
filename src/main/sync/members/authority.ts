/**
 * Which version of the member list a change is judged by, and whether that allows it.
 *
 * Lines arrive long after they were written. Each version says how far its signer had read every
 * computer's lines: those are pinned, and keep the rules of the version before. Later lines are
 * live, and judged by the newest one.
 */

import type { LibraryRole } from '../../../shared/items.ts'
import { type MemberListRecord, type VerifiedBoundary, versionHash } from '../format/records.ts'
import { decideFork, followersIn } from './forks.ts'
import { deviceIsActive, findDevice } from './record.ts'

/** An acknowledgement, a rating or favourite mark, or what a change does to an item. */
export type AuthorizedOp = 'ack' | 'rate' | 'upsert' | 'delete' | 'restore'

const ALLOWED: Record<LibraryRole, readonly AuthorizedOp[]> = {
  reader: ['ack', 'rate'],
  editor: ['ack', 'rate', 'upsert', 'delete'],
  owner: ['ack', 'rate', 'upsert', 'delete', 'restore'],
}

export function roleAllows(role: LibraryRole, op: AuthorizedOp): boolean {
  return ALLOWED[role].includes(op)
}

export type Verdict = 'ok' | 'not allowed' | 'cut off'

type AuthoredChange = {
  deviceId: string
  seq: number
  op: AuthorizedOp
  attachmentBytes: number
}

/** `attachmentLimit` is asked for the version that governs; the chain isn't empty. */
export function authorize(
  chain: readonly MemberListRecord[],
  { deviceId, seq, op, attachmentBytes }: AuthoredChange,
  attachmentLimit: (record: MemberListRecord) => number,
): Verdict {
  const role = authorRole(chain, deviceId, seq)
  if (role === null) return 'cut off'
  if (!roleAllows(role, op)) return 'not allowed'
  const record = chain[governingIndex(chain, deviceId, seq)]
  return attachmentBytes > attachmentLimit(record) ? 'not allowed' : 'ok'
}

/** What the author of a line is for it; null when they are out of the library. */
export function authorRole(
  chain: readonly MemberListRecord[],
  deviceId: string,
  seq: number,
): LibraryRole | null {
  const author = findDevice(chain[governingIndex(chain, deviceId, seq)], deviceId)
  return author && deviceIsActive(author.member, author.device) ? author.member.role : null
}

function governingIndex(chain: readonly MemberListRecord[], deviceId: string, seq: number): number {
  const pinning = pinningIndex(chain, deviceId, seq)
  return pinning === -1 ? chain.length - 1 : Math.max(0, pinning - 1)
}

/** Where the first version that pins a line says its computer's lines must lead; null for a live line. */
export function boundaryFor(
  chain: readonly MemberListRecord[],
  deviceId: string,
  seq: number,
): VerifiedBoundary | null {
  const pinning = pinningIndex(chain, deviceId, seq)
  return pinning === -1 ? null : boundaryOf(chain[pinning], deviceId)
}

export function boundaryOf(record: MemberListRecord, deviceId: string): VerifiedBoundary | null {
  return Object.hasOwn(record.verified, deviceId) ? record.verified[deviceId] : null
}

function pinningIndex(chain: readonly MemberListRecord[], deviceId: string, seq: number): number {
  return chain.findIndex((record) => {
    const boundary = boundaryOf(record, deviceId)
    return boundary !== null && boundary.seq >= seq
  })
}

export type RecordStanding = {
  /**
   * Where a record stands towards this computer's chain. Lines written under one on the chain
   * are applied, those under a losing one skipped; all others wait.
   */
  standing: 'chain' | 'ahead' | 'winning' | 'losing' | 'unknown'
  /** Lines up to this epoch count as on the chain. */
  forkEpoch: number
}

/** `held` are all records of this computer, by hash. */
export function standingOf(
  chain: readonly MemberListRecord[],
  held: ReadonlyMap<string, MemberListRecord>,
  hash: string,
): RecordStanding {
  let record = held.get(hash)
  let branch: MemberListRecord | null = null
  while (record && !isOnChain(chain, record)) {
    branch = record
    record = held.get(record.prev)
  }
  if (!record) return { standing: 'unknown', forkEpoch: 0 }

  const forkEpoch = record.keyring.epoch
  if (!branch) return { standing: 'chain', forkEpoch }
  const next = chain[record.version]
  if (!next) return { standing: 'ahead', forkEpoch }
  const followers = followersIn(held.values())
  const counting = decideFork(record, followers.get(versionHash(record))!, followers)
  return { standing: counting === branch ? 'winning' : 'losing', forkEpoch }
}

/** A version's place on a chain is its number. */
function isOnChain(chain: readonly MemberListRecord[], record: MemberListRecord): boolean {
  const same = chain[record.version - 1]
  return same !== undefined && versionHash(same) === versionHash(record)
}

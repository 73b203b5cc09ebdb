/** The versions of each library's member list that this computer holds, and the keys they opened. */

import { getDb } from '../../storage/database.ts'
import { decryptString, encryptString } from '../../storage/encryption.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { b64, fromB64 } from '../format/crypto.ts'
import {
  type MemberListRecord,
  readStoredRecord,
  recordFileBytes,
  versionHash,
} from '../format/records.ts'
import type { EpochKeys } from '../members/epochKeys.ts'
import type { MemberListOp } from '../members/operations.ts'
import { getSyncRow, updateSyncRow } from './syncRow.ts'

/**
 * Stores the chain to follow, and other records that passed the rules. `intents` are the changes
 * behind records that were signed here, by hash: if one loses a race, they are signed again.
 */
export function saveChain(
  libraryId: string,
  chain: readonly MemberListRecord[],
  seen: Iterable<MemberListRecord> = [],
  intents: ReadonlyMap<string, readonly MemberListOp[]> = new Map(),
  db = getDb(),
) {
  const places = new Map<string, { record: MemberListRecord; position: number | null }>()
  for (const record of seen) places.set(versionHash(record), { record, position: null })
  for (const [position, record] of chain.entries()) {
    places.set(versionHash(record), { record, position })
  }

  withTransaction(db, () => {
    db.prepare('UPDATE sync_records SET position = NULL WHERE library_id = ?').run(libraryId)
    const place = db.prepare(`
      UPDATE sync_records SET position = ?, intent = coalesce(?, intent)
      WHERE library_id = ? AND hash = ?`)
    const insert = db.prepare(`
      INSERT INTO sync_records (position, intent, library_id, hash, version, bytes)
      VALUES (?, ?, ?, ?, ?, ?)`)
    for (const [hash, { record, position }] of places) {
      const ops = intents.get(hash)
      const values = [position, ops ? JSON.stringify(ops) : null, libraryId, hash] as const
      if (place.run(...values).changes > 0) continue
      insert.run(...values, record.version, recordFileBytes(record))
    }
    const head = chain.at(-1)
    const patch = { head_version: head?.version ?? 0, head_hash: head ? versionHash(head) : null }
    updateSyncRow(libraryId, patch, db)
  })
}

/** The last chain read of each library. A head's hash stands for all that lies before it. */
const chains = new Map<string, { head: string; chain: readonly MemberListRecord[] }>()

/** Oldest first. */
export function loadChain(libraryId: string): MemberListRecord[] {
  const db = getDb()
  const head = getSyncRow(libraryId, db)?.head_hash
  if (!head) return []
  const cached = chains.get(libraryId)
  if (cached?.head === head) return [...cached.chain]

  const rows = db
    .prepare(`
      SELECT hash, bytes FROM sync_records WHERE library_id = ? AND position IS NOT NULL
      ORDER BY position`)
    .all(libraryId) as StoredRecord[]
  const chain = rows.map(({ hash, bytes }) => readStoredRecord(bytes, hash))
  chains.set(libraryId, { head, chain })
  return [...chain]
}

type StoredRecord = { hash: string; bytes: Uint8Array }

/** Every record held, on the chain or not, by hash. */
export function loadSeenRecords(libraryId: string): Map<string, MemberListRecord> {
  const db = getDb()
  const others = db
    .prepare('SELECT hash, bytes FROM sync_records WHERE library_id = ? AND position IS NULL')
    .all(libraryId) as StoredRecord[]
  return new Map([
    ...loadChain(libraryId).map((record) => [versionHash(record), record] as const),
    ...others.map(({ hash, bytes }) => [hash, readStoredRecord(bytes, hash)] as const),
  ])
}

/**
 * Changes of the member list that this computer signed, also under earlier keys, and that lost their place
 * on the chain; the oldest first. With them, those by a copy of it that have to stand.
 */
export function lostChanges(
  libraryId: string,
): { record: MemberListRecord; ops: MemberListOp[] }[] {
  const rows = getDb()
    .prepare(`
      SELECT hash, bytes, intent FROM sync_records
      WHERE library_id = ? AND position IS NULL AND intent IS NOT NULL ORDER BY version`)
    .all(libraryId) as (StoredRecord & { intent: string })[]
  return rows
    .map(({ hash, bytes, intent }) => ({
      record: readStoredRecord(bytes, hash),
      ops: JSON.parse(intent),
    }))
    .filter(({ record }) => record.signer.deviceId !== undefined)
}

/** Whether this computer signed everything on the chain behind a version, and so can do it again. */
export function signedAllSince(libraryId: string, version: number): boolean {
  const other = getDb()
    .prepare('SELECT 1 FROM sync_records WHERE library_id = ? AND position >= ? AND intent IS NULL')
    .get(libraryId, version)
  return other === undefined
}

/** Made again or given up. Without a record, all of them. */
export function forgetLostChanges(libraryId: string, record?: MemberListRecord) {
  const hash = record ? versionHash(record) : null
  getDb()
    .prepare(`
    UPDATE sync_records SET intent = NULL
    WHERE library_id = ? AND position IS NULL AND hash = coalesce(?, hash)`)
    .run(libraryId, hash)
}

export function saveEpochKeys(libraryId: string, keys: EpochKeys, db = getDb()) {
  const held = loadEpochKeys(libraryId, db)
  const save = db.prepare(`
    INSERT OR REPLACE INTO sync_epoch_keys (library_id, epoch, key) VALUES (?, ?, ?)`)
  for (const [epoch, key] of keys) {
    const text = b64(key)
    const heldKey = held.get(epoch)
    if (!heldKey || b64(heldKey) !== text) save.run(libraryId, epoch, encryptString(text))
  }
}

/** A key that can't be read here counts as not held: the member list gives it again. */
export function loadEpochKeys(libraryId: string, db = getDb()): EpochKeys {
  const rows = db
    .prepare('SELECT epoch, key FROM sync_epoch_keys WHERE library_id = ?')
    .all(libraryId) as { epoch: number; key: string }[]
  const keys: EpochKeys = new Map()
  for (const { epoch, key } of rows) {
    try {
      keys.set(epoch, fromB64(decryptString(key)))
    } catch {}
  }
  return keys
}

export function dropEpochKeysAbove(libraryId: string, epoch: number) {
  const db = getDb()
  const above = 'FROM sync_epoch_keys WHERE library_id = ? AND epoch > ?'
  if (!db.prepare(`SELECT 1 ${above}`).get(libraryId, epoch)) return
  db.prepare(`DELETE ${above}`).run(libraryId, epoch)
}

/**
 * When and where the things of a library were last changed, and what the others have heard of that: the first kinds
 * of `kinds.ts`. A mark is known by its item and its member.
 */

import type { DatabaseSync } from 'node:sqlite'
import { IN_JSON_IDS } from '../conditions.ts'
import { ITEM_TABLES } from '../schema/syncCapture.ts'
import type { ChangedKind } from './kinds.ts'
import { isFarAhead } from './recall.ts'

export type Stamp = {
  ts: string
  deviceId: string
  /** 0 for an edit. What was only sent to bring others up to date ranks below any edit. */
  seed: number
}

export type ItemClock = Stamp & {
  /**
   * Of the payload that was last written or applied. Null where the others may never have heard of the
   * item, empty where they have: either has it written again.
   */
  rowHash: string | null
}

type Changed = { kind: ChangedKind; id: string }

const ITEM_KINDS = [...ITEM_TABLES.keys()]

export function readClock(
  db: DatabaseSync,
  libraryId: string,
  kind: ChangedKind,
  id: string,
): ItemClock | null {
  const row = db
    .prepare(`
      SELECT ts, device_id AS deviceId, row_hash AS rowHash, seed FROM sync_item_clock
      WHERE library_id = ? AND kind = ? AND item_id = ?`)
    .get(libraryId, kind, id) as ItemClock | undefined
  // One that an older version took leaves no room for edits either.
  return row && !isFarAhead(row.ts) ? row : null
}

export function writeClock(
  db: DatabaseSync,
  libraryId: string,
  kind: ChangedKind,
  id: string,
  { ts, deviceId, rowHash, seed }: ItemClock,
) {
  db.prepare(`
    INSERT OR REPLACE INTO sync_item_clock (library_id, kind, item_id, ts, device_id, row_hash, seed)
    VALUES (?, ?, ?, ?, ?, ?, ?)`).run(libraryId, kind, id, ts, deviceId, rowHash, seed)
}

const OF_ITEM = "(item_id = :id OR item_id >= :id || ':' AND item_id < :id || ';')"

/** Whether a thing has ever been changed in the library; of marks, by any member. */
export function wasEverChanged(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: Changed,
): boolean {
  const row = db.prepare(`
    SELECT 1 FROM sync_item_clock WHERE library_id = :libraryId AND kind = :kind AND ${OF_ITEM}`)
  return row.get({ libraryId, kind, id }) !== undefined
}

/** Who was the last to change each of these, and when. */
export function lastChanges(
  db: DatabaseSync,
  libraryId: string,
  kind: ChangedKind,
  ids: readonly string[],
): Map<string, Pick<Stamp, 'ts' | 'deviceId'>> {
  const rows = db
    .prepare(`
      SELECT item_id AS id, ts, device_id AS deviceId FROM sync_item_clock
      WHERE library_id = ? AND kind = ? AND item_id ${IN_JSON_IDS}`)
    .all(libraryId, kind, JSON.stringify(ids)) as { id: string; ts: string; deviceId: string }[]
  return new Map(rows.map(({ id, ...change }) => [id, change]))
}

/** The items and choices that were last changed on one of some computers, and are told to the others. */
export function lastChangedOn(
  db: DatabaseSync,
  libraryId: string,
  isMeant: (deviceId: string) => boolean,
): Changed[] {
  const devices = db
    .prepare('SELECT DISTINCT device_id AS id FROM sync_item_clock WHERE library_id = ?')
    .all(libraryId)
    .map(({ id }) => String(id))
    .filter(isMeant)
  // Marks belong to their members, and seeds rank by the computer that sends them.
  return db
    .prepare(`
      SELECT kind, item_id AS id FROM sync_item_clock
      WHERE library_id = ? AND row_hash <> '' AND device_id ${IN_JSON_IDS}
        AND (kind ${IN_JSON_IDS} OR kind = 'preference' AND seed = 0)`)
    .all(libraryId, JSON.stringify(devices), JSON.stringify(ITEM_KINDS)) as Changed[]
}

/** The settings that were ever sent or taken. */
export function knownSettings(db: DatabaseSync, libraryId: string): string[] {
  return db
    .prepare(`
      SELECT item_id AS id FROM sync_item_clock WHERE library_id = ? AND kind = 'preference'`)
    .all(libraryId)
    .map(({ id }) => String(id))
}

/**
 * The items of a kind that had a change once, and that the library no longer holds. `rowHash`: only those that were
 * left as it says; `among`: only of those.
 */
export function itemsNoLongerHere(
  db: DatabaseSync,
  libraryId: string,
  kind: ChangedKind,
  { rowHash, among }: { rowHash: string | null; among?: readonly string[] | undefined },
): string[] {
  return db
    .prepare(`
      SELECT item_id AS id FROM sync_item_clock AS clock
      WHERE library_id = :libraryId AND kind = :kind AND (:rowHash IS NULL OR row_hash = :rowHash)
        ${among ? 'AND item_id IN (SELECT value FROM json_each(:among))' : ''}
        AND NOT EXISTS (SELECT 1 FROM ${ITEM_TABLES.get(kind)}
          WHERE id = item_id AND workspace_id = :libraryId)
        AND NOT EXISTS (SELECT 1 FROM sync_early_files
          WHERE library_id = :libraryId AND :kind = 'skillFile' AND file_id = item_id)`)
    .all({ libraryId, kind, rowHash, ...(among && { among: JSON.stringify(among) }) })
    .map(({ id }) => String(id))
}

/** The others have heard of it, and are to hear it again. */
export function haveToldAgain(db: DatabaseSync, libraryId: string, { kind, id }: Changed) {
  db.prepare(`
    UPDATE sync_item_clock SET row_hash = ''
    WHERE library_id = :libraryId AND kind = :kind AND row_hash IS NOT NULL AND ${OF_ITEM}`).run({
    libraryId,
    kind,
    id,
  })
}

/** In another folder, or under new keys, nothing has been told yet. */
export function forgetTold(db: DatabaseSync, of: 'library_id' | 'device_id', id: string) {
  db.prepare(`
    UPDATE sync_item_clock SET row_hash = NULL WHERE ${of} = ? AND kind ${IN_JSON_IDS}`).run(
    id,
    JSON.stringify([...ITEM_KINDS, 'rating', 'favorite', 'preference']),
  )
}

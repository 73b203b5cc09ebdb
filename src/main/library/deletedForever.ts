/**
 * What a person deletes forever goes from all of their own computers. Each keeps what was written on
 * it before it heard of that: so the one that deletes says which texts it has seen, by their hashes.
 */

import { createHash } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { type EntityType, PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { IN_JSON_IDS } from '../storage/conditions.ts'
import { readNullable, UNREADABLE } from '../storage/encryption.ts'
import { embeddedBlockIds, ITEM_TABLES } from './itemState.ts'

/** For the person's other computers, before the items are removed. */
export function tellOwnComputers(db: DatabaseSync, entityType: EntityType, ids: readonly string[]) {
  const own = db
    .prepare(`
      SELECT id FROM ${ITEM_TABLES[entityType]} WHERE workspace_id = ? AND id ${IN_JSON_IDS}
        AND EXISTS (SELECT 1 FROM libraries WHERE id = workspace_id AND location IS NOT NULL)`)
    .all(PERSONAL_LIBRARY_ID, JSON.stringify(ids))
  const now = new Date().toISOString()
  for (const row of own) {
    const id = String(row.id)
    db.prepare(`
      INSERT OR REPLACE INTO sync_item_clock (library_id, kind, item_id, ts, device_id, row_hash)
      VALUES (?, 'forever', ?, ?, '', ?)`).run(
      PERSONAL_LIBRARY_ID,
      `${id}:${entityType}`,
      now,
      textHashes(db, entityType, id).join(' '),
    )
    db.prepare(`
      INSERT INTO sync_outbox (library_id, kind, item_id, op, created_at)
      VALUES (?, ?, ?, 'delete', ?)`).run(PERSONAL_LIBRARY_ID, entityType, id, now)
  }
}

/** What was said of an item that was deleted forever here; null for any other. */
export function textsSeenOf(
  db: DatabaseSync,
  libraryId: string,
  entityType: EntityType,
  id: string,
): string[] | null {
  const row = db
    .prepare(`
      SELECT row_hash AS hashes FROM sync_item_clock
      WHERE library_id = ? AND kind = 'forever' AND item_id = ?`)
    .get(libraryId, `${id}:${entityType}`)
  return row ? String(row.hashes).split(' ') : null
}

/** Of the item and all that hangs on it, but for its history. */
export function textHashes(db: DatabaseSync, entityType: EntityType, id: string): string[] {
  const blockIds = entityType === 'block' ? [id] : embeddedBlockIds(db, [id])
  const promptIds = entityType === 'prompt' ? [id] : []
  const texts = [
    ...textsIn(db, 'blocks', ['name', 'content'], 'id', blockIds),
    ...textsIn(db, 'prompts', ['name', 'description', 'static_text', 'skill'], 'id', promptIds),
    ...textsIn(db, 'prompt_files', ['content'], 'prompt_id', promptIds),
    ...['notes', 'expected_outputs'].flatMap((table) =>
      textsIn(db, table, ['content'], 'entity_id', [...blockIds, ...promptIds]),
    ),
  ]
  return [...new Set(texts)].map((text) => createHash('sha256').update(text).digest('hex'))
}

function textsIn(
  db: DatabaseSync,
  table: string,
  columns: readonly string[],
  owner: string,
  ids: readonly string[],
): string[] {
  return db
    .prepare(`SELECT ${columns.join(', ')} FROM ${table} WHERE ${owner} ${IN_JSON_IDS}`)
    .all(JSON.stringify(ids))
    .flatMap((row) => Object.values(row) as (string | null)[])
    .map(readNullable)
    .filter((text) => text !== null && text !== UNREADABLE)
}

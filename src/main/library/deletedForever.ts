/**
 * What a person deletes forever goes from all of their own computers. Each keeps what was written on
 * it before it heard of that: so the one that deletes says which texts it has seen, by their hashes.
 */

import { createHash } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { type EntityType, PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { IN_JSON_IDS } from '../storage/conditions.ts'
import { readNullable, UNREADABLE } from '../storage/encryption.ts'
import { recall, remember } from '../storage/remembered/recall.ts'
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
    const textsSeen = textHashes(db, entityType, id).join(' ')
    remember(db, PERSONAL_LIBRARY_ID, 'forever', [id, entityType], { ts: now, textsSeen })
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
  const said = recall(db, libraryId, 'forever', [id, entityType])
  return said && String(said.textsSeen).split(' ')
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

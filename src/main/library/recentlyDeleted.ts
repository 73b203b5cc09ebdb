/**
 * Deleted blocks and prompts: they can be restored for 30 days, and the second start after that
 * removes them for good, so a clock that is wrong once takes nothing. Such a removal is never shared;
 * only what a person deletes forever goes from their other computers too.
 * Other computers were told of the deletion and drop their own rows, so an item stays until that
 * message is out.
 */

import type { DatabaseSync } from 'node:sqlite'
import {
  type Block,
  type BlockRef,
  type EntityType,
  PERSONAL_LIBRARY_ID,
  type Prompt,
} from '../../shared/items.ts'
import { RECENTLY_DELETED_DAYS } from '../../shared/libraries.ts'
import type { PurgeResult, RecentlyDeletedItem } from '../../shared/schemas/deletedItems.ts'
import { IN_JSON_IDS, type Libraries, scopeSql } from '../storage/conditions.ts'
import { getDb } from '../storage/database.ts'
import { isLibraryVisible, LIBRARY_MESSAGES, requireLibrary } from '../storage/libraries.ts'
import { MANY_ITEMS, writeWhole } from '../storage/longTransaction.ts'
import { readSkill } from '../storage/records.ts'
import { isRestored } from '../storage/remembered/queries.ts'
import { recall } from '../storage/remembered/recall.ts'
import { readSetting, writeSetting } from '../storage/settingRows.ts'
import { parseBlockRefs, parsePromptIds } from '../storage/storedLists.ts'
import {
  inParts,
  type Steps,
  stampRow,
  stepsWithoutSyncCapture,
  withoutSyncCapture,
  withTransaction,
} from '../storage/transactions.ts'
import { assertCanWrite, assertOwner } from '../storage/writeRules.ts'
import { becomeAnother } from './becomeAnother.ts'
import { deleteBlockCascade, getBlock } from './blocks/blocks.ts'
import { tellOwnComputers } from './deletedForever.ts'
import { deletedSince, noteDeletedSince } from './deletedSince.ts'
import { embeddedBlockIds, ITEM_TABLES } from './itemState.ts'
import { assertNoCrossLibraryRefs, crossLibraryBlocks } from './prompts/crossLibrary.ts'
import { deletePromptCascade, getPrompt } from './prompts/prompts.ts'

const RETENTION_MS = RECENTLY_DELETED_DAYS * 24 * 60 * 60 * 1000
const LAST_START_KEY = 'internal:lastStart'

/**
 * Embedded blocks come back only with their prompt, so they are no items of their own here. What left a library
 * and is there again under another id can't be restored once more.
 */
const DELETED = {
  block: `deleted_at IS NOT NULL AND scoped_to_prompt_id IS NULL AND NOT ${isRestored('block')}`,
  prompt: `deleted_at IS NOT NULL AND NOT ${isRestored('prompt')}`,
}

/** The last deleted first; at the same instant blocks before prompts. */
export function getRecentlyDeleted(
  libraries: Libraries = PERSONAL_LIBRARY_ID,
): RecentlyDeletedItem[] {
  const scope = scopeSql(libraries)
  const select = (entityType: EntityType) => `
    SELECT '${entityType}' AS entityType, id, workspace_id AS libraryId, name,
      ${entityType === 'prompt' ? 'skill' : 'NULL'} AS skill,
      deleted_at AS deletedAt, deleted_by AS deletedBy, ${deletedSince(entityType)} AS since
    FROM ${ITEM_TABLES[entityType]} WHERE ${scope.sql} AND ${DELETED[entityType]}`
  const lastStart = new Date(lastStartTime()).toISOString()
  const rows = getDb()
    .prepare(`${select('block')} UNION ALL ${select('prompt')} ORDER BY deletedAt DESC, entityType`)
    .all({ lastStart }, ...scope.params, ...scope.params)
  return (rows as ListedRow[]).map(({ since, skill, ...row }) => ({
    ...row,
    ...(skill !== null && { skill: readSkill(skill) }),
    purgeAt: purgeAt(since),
  }))
}

type ListedRow = Omit<RecentlyDeletedItem, 'purgeAt' | 'skill'> & {
  since: string
  skill: string | null
}

function lastStartTime(): number {
  return Date.parse(String(readSetting(LAST_START_KEY))) || 0
}

function purgeAt(since: string): string {
  // A damaged time must not take the list with it.
  const from = Date.parse(since) || Date.now()
  return new Date(from + RETENTION_MS).toISOString()
}

/** Where a deleted item would come back, whoever may see it; null when there is no such item. */
export function libraryOfDeletedItem(entityType: EntityType, id: string): string | null {
  return findDeleted(getDb(), entityType, id)?.workspace_id ?? null
}

/** Null when there is nothing to restore. The item comes back where it was, as it was. */
export function restoreDeletedItem(entityType: EntityType, id: string): Block | Prompt | null {
  const db = getDb()
  const item = findDeleted(db, entityType, id)
  if (!item) return null
  const libraryId = item.workspace_id
  let restoredId = id
  withTransaction(db, () => {
    assertOwner(db, libraryId, LIBRARY_MESSAGES.ownerOnlyRestore)
    assertCanWrite(db, libraryId)
    assertNoCrossLibraryRefs(db, libraryId, refsOf(item))
    putBack(db, entityType, id, item)
    // Somebody moved it to another library, where it goes on under its id.
    const moved = recall(db, libraryId, 'movedAway', [id, entityType])
    if (moved) restoredId = becomeAnother(db, libraryId, entityType, id, moved.movedAt, 'upsert')
  })
  return entityType === 'block' ? getBlock(restoredId, libraryId) : getPrompt(restoredId, libraryId)
}

/**
 * What was deleted together shares its time to the millisecond. So a prompt brings back what it is made of and
 * went with it: among namesakes, nobody would find that.
 */
function putBack(db: DatabaseSync, entityType: EntityType, id: string, item: DeletedRow) {
  const { workspace_id: libraryId, deleted_at: deletedAt } = item
  const table = ITEM_TABLES[entityType]
  db.prepare(`
    UPDATE ${table} SET deleted_at = NULL, deleted_by = NULL, folder_id = (
      SELECT id FROM folders WHERE id = folder_id AND workspace_id = ${table}.workspace_id)
    WHERE id = ?`).run(id)
  stampRow(db, table, id)
  if (entityType === 'block') return
  db.prepare(`
    UPDATE blocks SET deleted_at = NULL, deleted_by = NULL
    WHERE scoped_to_prompt_id = ? AND deleted_at = ?`).run(id, deletedAt)
  for (const [kind, partId] of partsOf(db, id, item)) {
    const part = findDeleted(db, kind, partId)
    if (part?.deleted_at !== deletedAt || part.workspace_id !== libraryId) continue
    // What goes on in another library, or needs a block from there, is left to the person.
    const isElsewhere = recall(db, libraryId, 'movedAway', [partId, kind]) !== null
    const needsOthers = crossLibraryBlocks(db, libraryId, refsOf(part)).length > 0
    if (!isElsewhere && !needsOthers) putBack(db, kind, partId, part)
  }
}

function refsOf({ save_mode: saveMode, block_ids: blockIds = null }: DeletedRow): BlockRef[] {
  return (saveMode === 'dynamic' && parseBlockRefs(blockIds)) || []
}

/** Its blocks, the steps of a set, and the documents that a Skill links to. */
function partsOf(db: DatabaseSync, id: string, item: DeletedRow) {
  const documents = db
    .prepare(`
      SELECT linked_prompt_id AS id FROM prompt_files
      WHERE prompt_id = ? AND linked_prompt_id IS NOT NULL`)
    .all(id)
    .map((row) => String(row.id))
  const prompts = [...(parsePromptIds(item.prompt_ids) ?? []), ...documents]
  return [
    ...refsOf(item).map(({ blockId }) => ['block', blockId] as const),
    ...prompts.map((promptId) => ['prompt', promptId] as const),
  ]
}

type ChosenItem = { entityType: EntityType; id: string }

/** Removes the chosen items for good, and tells which have to stay. */
export function purgeDeletedItems(items: readonly ChosenItem[]): Promise<PurgeResult> {
  const chosen = new Map(items.map((item) => [`${item.entityType} ${item.id}`, item]))
  return writeWhole(chosen.size >= MANY_ITEMS, (db) =>
    stepsWithoutSyncCapture(db, purge(db, [...chosen.values()])),
  )
}

function* purge(db: DatabaseSync, items: readonly ChosenItem[]): Steps<PurgeResult> {
  const isWaiting = outboxCheck(db)
  const skipped: PurgeResult['skipped'] = []
  const gone: Record<EntityType, string[]> = { block: [], prompt: [] }
  for (const { entityType, id } of items) {
    yield
    const libraryId = findDeleted(db, entityType, id)?.workspace_id
    if (libraryId === undefined || !isLibraryVisible(libraryId, db)) continue
    if (requireLibrary(db, libraryId).role !== 'owner') {
      skipped.push({ entityType, id, reason: 'owner-only' })
    } else if (isWaiting(libraryId, id)) {
      skipped.push({ entityType, id, reason: 'still-sharing' })
    } else {
      gone[entityType].push(id)
    }
  }
  for (const entityType of ['block', 'prompt'] as const) {
    yield* inParts(gone[entityType], (ids) => {
      tellOwnComputers(db, entityType, ids)
      removeForGood(db, entityType, ids)
    })
  }
  return { purged: gone.block.length + gone.prompt.length, skipped }
}

/** Runs once at every start. What has to stay is left to a later one. */
export function purgeExpiredDeletions(now = new Date()): { blocks: number; prompts: number } {
  const db = getDb()
  return withoutSyncCapture(db, () => {
    const before = Math.min(lastStartTime(), now.getTime())
    writeSetting(LAST_START_KEY, now.toISOString())
    const [lastStart, cutOff] = [before, before - RETENTION_MS].map((time) =>
      new Date(time).toISOString(),
    )
    noteDeletedSince(db, lastStart)
    const isWaiting = outboxCheck(db)
    /** `waitsWith`: the item whose sharing decides; embedded blocks go and stay with their prompt. */
    const expired = (entityType: EntityType, waitsWith: string, isAlone = 'TRUE') =>
      db
        .prepare(`
          SELECT id, workspace_id AS libraryId, ${waitsWith} AS waitsWith
          FROM ${ITEM_TABLES[entityType]}
          WHERE deleted_at < :cutOff AND ${deletedSince(entityType)} < :cutOff AND ${isAlone}`)
        .all({ cutOff, lastStart })
        .filter((row) => !isWaiting(String(row.libraryId), String(row.waitsWith)))
        .map((row) => String(row.id))

    const prompts = expired('prompt', 'id')
    const embedded = removePromptsForGood(db, prompts)
    // Those that would come back with their prompt stay as long as that does.
    const blocks = expired(
      'block',
      'coalesce(scoped_to_prompt_id, id)',
      `NOT EXISTS (SELECT 1 FROM prompts
        WHERE id = scoped_to_prompt_id AND deleted_at = blocks.deleted_at)`,
    )
    removeBlocksForGood(db, blocks)
    return { blocks: embedded + blocks.length, prompts: prompts.length }
  })
}

export function removeForGood(db: DatabaseSync, entityType: EntityType, ids: readonly string[]) {
  if (entityType === 'block') removeBlocksForGood(db, ids)
  else removePromptsForGood(db, ids)
}

/** Gives how many blocks were embedded in the prompts and went with them. */
function removePromptsForGood(db: DatabaseSync, ids: readonly string[]): number {
  const embedded = embeddedBlockIds(db, ids)
  deletePromptCascade(db, ids)
  deleteRatings(db, 'prompt', ids)
  deleteRatings(db, 'block', embedded)
  return embedded.length
}

function removeBlocksForGood(db: DatabaseSync, ids: readonly string[]) {
  deleteBlockCascade(db, ids)
  deleteRatings(db, 'block', ids)
}

function deleteRatings(db: DatabaseSync, entityType: EntityType, ids: readonly string[]) {
  db.prepare(`DELETE FROM item_ratings WHERE entity_type = ? AND entity_id ${IN_JSON_IDS}`).run(
    entityType,
    JSON.stringify(ids),
  )
}

type DeletedRow = {
  workspace_id: string
  deleted_at: string
  save_mode?: string
  block_ids?: string | null
  prompt_ids?: string | null
}

function findDeleted(db: DatabaseSync, entityType: EntityType, id: string): DeletedRow | null {
  const row = db
    .prepare(`SELECT * FROM ${ITEM_TABLES[entityType]} WHERE id = ? AND ${DELETED[entityType]}`)
    .get(id)
  return (row as DeletedRow | undefined) ?? null
}

/** Tells whether a change of the item, or of a block embedded in it, is still to be shared. */
function outboxCheck(db: DatabaseSync): (libraryId: string, id: string) => boolean {
  const rows = db
    .prepare(`
      SELECT library_id, item_id FROM sync_outbox WHERE kind IN ('block', 'prompt')
      UNION
      SELECT library_id, scoped_to_prompt_id FROM sync_outbox JOIN blocks ON blocks.id = item_id
      WHERE kind = 'block' AND scoped_to_prompt_id IS NOT NULL`)
    .all()
  const waiting = new Set(rows.map((row) => `${row.library_id} ${row.item_id}`))
  return (libraryId, id) => waiting.has(`${libraryId} ${id}`)
}

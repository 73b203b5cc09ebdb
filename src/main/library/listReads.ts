/**
 * The lists that the interface keeps on screen, whole or as what changed since an earlier
 * read. A changed answer holds the changed items and every id of the list in its order: the
 * reader puts the list together from these and what it has.
 */

import type { DatabaseSync } from 'node:sqlite'
import type {
  Folder,
  ListDelta,
  ListedBlock,
  ListedPrompt,
  VersionCountsDelta,
} from '../../shared/items.ts'
import type { ListedVariable } from '../../shared/schemas/variables.ts'
import { IN_JSON_IDS, scopeSql } from '../storage/conditions.ts'
import { getDb } from '../storage/database.ts'
import { visibleScope } from '../storage/libraries.ts'
import { type ChangeKind, changedIds, type ListName, startListRead } from '../storage/listCursor.ts'
import {
  PROMPT_WITH_FILE_COUNT,
  parseBlockRefs,
  type Row,
  rowToBlock,
  rowToFolder,
  rowToPrompt,
} from '../storage/records.ts'
import {
  attachUsedBy,
  buildUsedByMap,
  getArchivedBlocksForBrowsing,
  getBlocksWithUsedBy,
  getPromptRefsForUsedBy,
} from './blocks/blocks.ts'
import { getFolders } from './folders.ts'
import { withBlockLibraryFields, withPromptLibraryFields } from './libraryFields.ts'
import { getArchivedPrompts, getPrompts } from './prompts/prompts.ts'
import { getVersionCounts } from './prompts/promptVersions.ts'
import { getVariablesWithUsedBy } from './variableReports.ts'

export function listBlocks(libraryIds: readonly string[], archived: boolean): ListedBlock[] {
  return withBlockLibraryFields(
    archived ? getArchivedBlocksForBrowsing(libraryIds) : getBlocksWithUsedBy(libraryIds),
  )
}

export function listPrompts(libraryIds: readonly string[], archived: boolean): ListedPrompt[] {
  return withPromptLibraryFields(archived ? getArchivedPrompts(libraryIds) : getPrompts(libraryIds))
}

export function blocksSince(
  libraryIds: readonly string[],
  archived: boolean,
  since: string,
): ListDelta<ListedBlock> {
  const kinds: ChangeKind[] = archived ? ['block'] : ['block', 'block-usage']
  return readSince(libraryIds, since, {
    name: archived ? 'archived-blocks' : 'blocks',
    columns: '*',
    from: `blocks WHERE scoped_to_prompt_id IS NULL AND ${archived ? ARCHIVED : ACTIVE}`,
    order: archived ? 'archived_at DESC' : 'created_at',
    whole: () => listBlocks(libraryIds, archived),
    changed: (db, after) => changedIds(db, after, kinds),
    toItems: (rows) => {
      const blocks = rows.map(rowToBlock)
      return withBlockLibraryFields(archived ? blocks : withUsedBy(blocks))
    },
  })
}

export function promptsSince(
  libraryIds: readonly string[],
  archived: boolean,
  since: string,
): ListDelta<ListedPrompt> {
  return readSince(libraryIds, since, {
    name: archived ? 'archived-prompts' : 'prompts',
    columns: PROMPT_WITH_FILE_COUNT,
    from: `prompts WHERE ${archived ? ARCHIVED : ACTIVE}`,
    order: archived ? 'archived_at DESC' : 'created_at',
    whole: () => listPrompts(libraryIds, archived),
    changed: (db, after) => [
      ...changedIds(db, after, ['prompt']),
      // A prompt shows the ratings of its blocks.
      ...promptsComposedFrom(db, changedIds(db, after, ['block-rating'])),
    ],
    toItems: (rows) => withPromptLibraryFields(rows.map(rowToPrompt)),
  })
}

export function foldersSince(libraryIds: readonly string[], since: string): ListDelta<Folder> {
  return readSince(libraryIds, since, {
    name: 'folders',
    columns: '*',
    from: 'folders WHERE TRUE',
    order: 'created_at',
    whole: () => getFolders(libraryIds),
    changed: (db, after) => changedIds(db, after, ['folder']),
    toItems: (rows) => rows.map(rowToFolder),
  })
}

/** Whole or unchanged: one changed text can change the uses of every variable. */
export function variablesSince(
  libraryIds: readonly string[],
  since: string,
): ListDelta<ListedVariable> {
  const db = getDb()
  const { cursor, after } = startListRead(db, 'variables', libraryIds, since)
  if (after !== null && changedIds(db, after, ['variable', 'vars']).length === 0) {
    return { cursor, full: false, items: [] }
  }
  return { cursor, full: true, items: getVariablesWithUsedBy(libraryIds) }
}

export function versionCountsSince(
  libraryIds: readonly string[],
  since: string,
): VersionCountsDelta {
  const db = getDb()
  const { cursor, after } = startListRead(db, 'version-counts', libraryIds, since)
  if (after === null) return { cursor, full: true, counts: getVersionCounts(libraryIds) }
  const blocks = changedCounts(db, 'block', libraryIds, after)
  const prompts = changedCounts(db, 'prompt', libraryIds, after)
  if (!blocks && !prompts) return { cursor, full: false }
  return {
    cursor,
    full: false,
    changed: { blocks: blocks?.changed ?? {}, prompts: prompts?.changed ?? {} },
    removed: { blocks: blocks?.removed ?? [], prompts: prompts?.removed ?? [] },
  }
}

const ACTIVE = 'archived_at IS NULL AND deleted_at IS NULL'
const ARCHIVED = 'archived_at IS NOT NULL AND deleted_at IS NULL'

type FeedList<Item> = {
  name: ListName
  /** The same items in the same order as `whole` gives. */
  columns: string
  from: string
  order: string
  whole: () => Item[]
  changed: (db: DatabaseSync, after: number) => string[]
  toItems: (rows: Row[]) => Item[]
}

function readSince<Item>(
  libraryIds: readonly string[],
  since: string,
  list: FeedList<Item>,
): ListDelta<Item> {
  const db = getDb()
  const { cursor, after } = startListRead(db, list.name, libraryIds, since)
  if (after === null) return { cursor, full: true, items: list.whole() }
  const changed = list.changed(db, after)
  if (changed.length === 0) return { cursor, full: false, items: [] }

  const scope = scopeSql(libraryIds)
  const rows = db
    .prepare(`SELECT ${list.columns} FROM ${list.from} AND ${scope.sql} AND id ${IN_JSON_IDS}`)
    .all(...scope.params, JSON.stringify(changed))
  // As one text: thousands of ids cost much less to read than as many rows.
  const inOrder = db
    .prepare(`
      SELECT json_group_array(id) AS ids FROM (
        SELECT id FROM ${list.from} AND ${scope.sql} ORDER BY ${list.order}, rowid)`)
    .get(...scope.params)
  const ids: string[] = JSON.parse(String(inOrder?.ids))
  return { cursor, full: false, items: list.toItems(rows), ids }
}

function withUsedBy(blocks: readonly ReturnType<typeof rowToBlock>[]) {
  if (blocks.length === 0) return []
  const onlyBlockId = blocks.length === 1 ? blocks[0].id : undefined
  const usedBy = buildUsedByMap(getPromptRefsForUsedBy(visibleScope(), onlyBlockId))
  return blocks.map((block) => attachUsedBy(block, usedBy))
}

/** Of any library and in any state: the list itself keeps to its own. */
function promptsComposedFrom(db: DatabaseSync, blockIds: readonly string[]): string[] {
  if (blockIds.length === 0) return []
  const wanted = new Set(blockIds)
  const prompts = db
    .prepare('SELECT id, block_ids FROM prompts WHERE block_ids IS NOT NULL')
    .all() as { id: string; block_ids: string }[]
  return prompts.filter((prompt) => mayName(wanted, prompt.block_ids)).map((prompt) => prompt.id)
}

function mayName(blockIds: ReadonlySet<string>, storedRefs: string): boolean {
  try {
    return parseBlockRefs(storedRefs)?.some((ref) => blockIds.has(ref.blockId)) ?? false
  } catch {
    return true // A list that can't be read could name any block.
  }
}

type ChangedCounts = { changed: Record<string, number>; removed: string[] }

/** Null when nothing of the libraries has changed. */
function changedCounts(
  db: DatabaseSync,
  kind: 'block' | 'prompt',
  libraryIds: readonly string[],
  after: number,
): ChangedCounts | null {
  const ids = changedIds(db, after, [kind])
  if (ids.length === 0) return null
  const scope = scopeSql(libraryIds)
  const rows = db
    .prepare(`
      SELECT id, CASE WHEN deleted_at IS NULL THEN
        (SELECT count(*) FROM ${kind}_versions WHERE ${kind}_id = ${kind}s.id) ELSE 0 END AS versions
      FROM ${kind}s WHERE id ${IN_JSON_IDS} AND ${scope.sql}`)
    .all(JSON.stringify(ids), ...scope.params) as { id: string; versions: number }[]
  if (rows.length === 0) return null
  const counted = rows.filter((row) => row.versions > 0)
  return {
    changed: Object.fromEntries(counted.map((row) => [row.id, row.versions])),
    removed: rows.filter((row) => row.versions === 0).map((row) => row.id),
  }
}

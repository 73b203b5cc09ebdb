/**
 * The lists that readers keep, whole or as what changed since an earlier read. A changed answer
 * holds the changed items and every id of the list in its order: the reader puts the list
 * together from these and what it has.
 */

import type {
  EntityType,
  Folder,
  ListDelta,
  ListedBlock,
  ListedPrompt,
  VersionCountsDelta,
} from '../../../shared/items.ts'
import type { ListedVariable } from '../../../shared/schemas/variables.ts'
import { IN_JSON_IDS, scopeSql } from '../../storage/conditions.ts'
import { getDb } from '../../storage/database.ts'
import { changedIds, startListRead } from '../../storage/listCursor.ts'
import { changedHistories, countVersionsOf, getVersionCounts } from '../prompts/promptVersions.ts'
import { getVariablesWithUsedBy } from '../variables/variableReports.ts'
import { blockList, folderList, type List, orderSql, promptList, readList } from './lists.ts'

/** Slice by slice. */
export function listBlocks(libraryIds: readonly string[], archived: boolean) {
  // Must ask for uses just as `blocksSince` does, or a list put together from changes would differ
  // from one read whole.
  return readList(blockList(archived, { usedBy: !archived }), libraryIds)
}

/** Slice by slice. */
export function listPrompts(libraryIds: readonly string[], archived: boolean) {
  return readList(promptList(archived), libraryIds)
}

/**
 * With uses, a block also counts as changed when a prompt that uses it does, so a renamed prompt
 * sends its blocks again.
 */
export function blocksSince(
  libraryIds: readonly string[],
  archived: boolean,
  since: string,
): ListDelta<ListedBlock> {
  return readSince(blockList(archived, { usedBy: !archived }), libraryIds, since)
}

/**
 * Archiving a prompt is a change for both lists: the active one answers without its id, the
 * archived one with the item.
 */
export function promptsSince(
  libraryIds: readonly string[],
  archived: boolean,
  since: string,
): ListDelta<ListedPrompt> {
  return readSince(promptList(archived), libraryIds, since)
}

export function foldersSince(libraryIds: readonly string[], since: string): ListDelta<Folder> {
  return readSince(folderList, libraryIds, since)
}

/** Whole or unchanged: one changed text can change the uses of every variable. */
export function variablesSince(
  libraryIds: readonly string[],
  since: string,
): ListDelta<ListedVariable> {
  const db = getDb()
  const { cursor, after } = startListRead(db, 'variables', libraryIds, since)
  // Compared with null and not just tested for truth, since a change number of 0 would count as
  // false. Changes to variables and to their uses both matter here, as the items hold both.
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
  // These ids come from all libraries; `changedCounts` narrows them to those asked for.
  const changed = changedHistories(db, after)
  const blocks = changedCounts('block', changed.blocks, libraryIds)
  const prompts = changedCounts('prompt', changed.prompts, libraryIds)
  // Changes elsewhere may have moved the cursor on, so the reader gets the new one even when its
  // own counts are the same.
  if (!blocks && !prompts) return { cursor, full: false }
  return {
    cursor,
    full: false,
    changed: { blocks: blocks?.changed ?? {}, prompts: prompts?.changed ?? {} },
    removed: { blocks: blocks?.removed ?? [], prompts: prompts?.removed ?? [] },
  }
}

/**
 * Answers in one of three ways: the whole list if the cursor doesn't fit, only a cursor if nothing
 * has changed, or else the changed items with all ids in order.
 */
function readSince<Item>(
  list: List<Item>,
  libraryIds: readonly string[],
  since: string,
): ListDelta<Item> {
  const db = getDb()
  // The cursor is taken before the rows are read. Taken after them, it could cover a change that
  // the rows don't show, and the reader would never hear of it.
  const { cursor, after } = startListRead(db, list.name, libraryIds, since)
  if (after === null) return { cursor, full: true, items: [...readList(list, libraryIds)].flat() }
  const changed = list.changed(db, after)
  // No `ids` here, which tells the reader to keep its list; an empty array would tell it that the
  // list is empty.
  if (changed.length === 0) return { cursor, full: false, items: [] }

  const scope = scopeSql(libraryIds)
  const from = `${list.table} WHERE ${list.where} AND ${scope.sql}`
  // Changed items that were archived, deleted or moved away don't match and bring no row; the
  // reader drops them because `ids` lacks them. The rows have no set order, as `ids` gives it. The
  // scope's parameters go first because its placeholders do.
  const rows = db
    .prepare(`SELECT ${list.columns} FROM ${from} AND id ${IN_JSON_IDS}`)
    .all(...scope.params, JSON.stringify(changed))
  // As one text: thousands of ids cost much less to read than as many rows.
  const inOrder = db
    .prepare(`
      SELECT json_group_array(id) AS ids FROM (
        SELECT id FROM ${from} ORDER BY ${orderSql(list.order)}, rowid)`)
    .get(...scope.params)
  // The aggregate gives one row even for an empty list, with the text `[]`, so there is always
  // something to parse.
  const ids: string[] = JSON.parse(String(inOrder?.ids))
  return { cursor, full: false, items: list.toItems(rows), ids }
}

type ChangedCounts = { changed: Record<string, number>; removed: string[] }

/** Null when nothing of the libraries has changed. */
function changedCounts(
  kind: EntityType,
  ids: readonly string[],
  libraryIds: readonly string[],
): ChangedCounts | null {
  // Ids without an entry are passed over, while an entry of 0 means that no versions are left.
  // Counts of 3 for a and 0 for b give `changed` { a: 3 } and `removed` [b].
  const counts = countVersionsOf(kind, ids, libraryIds)
  if (counts.size === 0) return null
  const entries = [...counts]
  return {
    changed: Object.fromEntries(entries.filter(([, versions]) => versions > 0)),
    removed: entries.filter(([, versions]) => versions === 0).map(([id]) => id),
  }
}

/**
 * What has changed in a list since its reader's last cursor, for the window, which keeps every
 * list of all libraries: the changed items with their places, and what has gone. Unlike the ids of
 * a whole list, that stays small however large the library is.
 */

import type { ListNews, VersionCountsDelta } from '../../../shared/items.ts'
import { IN_JSON_IDS, NOT_BY_LIBRARY, scopeSql } from '../../storage/conditions.ts'
import { getDb } from '../../storage/database.ts'
import { visibleScope } from '../../storage/libraries.ts'
import { startNewsRead } from '../../storage/listCursor.ts'
import type { Row } from '../../storage/records.ts'
import { changedHistories, countVersionsOf, getVersionCounts } from '../prompts/promptVersions.ts'
import {
  blockList,
  folderList,
  type List,
  orderSql,
  promptList,
  readList,
  variableList,
} from './lists.ts'

const WINDOW_LISTS = {
  blocks: blockList(false),
  'archived-blocks': blockList(true),
  prompts: promptList(false),
  'archived-prompts': promptList(true),
  folders: folderList,
  variables: variableList,
}
export type WindowList = keyof typeof WINDOW_LISTS
type ItemOf<Name extends WindowList> =
  (typeof WINDOW_LISTS)[Name] extends List<infer Item> ? Item : never

/** Null when the reader needs the whole list, or when more than `most` items have changed. */
export function listNews<Name extends WindowList>(
  name: Name,
  cursor: string,
  most: number,
): ListNews<ItemOf<Name>> | null {
  const db = getDb()
  const list = WINDOW_LISTS[name] as List<unknown> as List<ItemOf<Name>>
  const read = startNewsRead(db, name, cursor)
  if (read.after === null) return null
  const changed = list.changed(db, read.after)
  if (changed.length > most) return null
  if (changed.length === 0)
    return { cursor: read.cursor, full: false, items: [], after: [], gone: [] }

  const { table, columns, where, order } = list
  const scope = scopeSql(visibleScope(), NOT_BY_LIBRARY)
  const rows = db
    .prepare(`
      SELECT ${columns}, ${table}.rowid AS number, ${order.column} AS place FROM ${table}
      WHERE ${where} AND ${scope.sql} AND id ${IN_JSON_IDS} ORDER BY ${orderSql(order)}, number`)
    .all(...scope.params, JSON.stringify(changed))
  const listed = new Set(rows.map((row) => row.id))
  const idBefore = predecessorReader(list)
  return {
    cursor: read.cursor,
    full: false,
    items: list.toItems(rows),
    after: rows.map(idBefore),
    gone: changed.filter((id) => !listed.has(id)),
  }
}

/** Like `listNews`, for the number of versions of each block and prompt. */
export function versionCountNews(cursor: string, most: number): VersionCountsDelta | null {
  const db = getDb()
  const read = startNewsRead(db, 'version-counts', cursor)
  if (read.after === null) return null
  const { blocks, prompts } = changedHistories(db, read.after)
  if (blocks.length + prompts.length > most) return null

  const ofBlocks = countVersionsOf('block', blocks, visibleScope())
  const ofPrompts = countVersionsOf('prompt', prompts, visibleScope())
  const countedIn = (counts: Map<string, number>) =>
    Object.fromEntries([...counts].filter(([, versions]) => versions > 0))
  return {
    cursor: read.cursor,
    full: false,
    changed: { blocks: countedIn(ofBlocks), prompts: countedIn(ofPrompts) },
    removed: {
      blocks: blocks.filter((id) => !ofBlocks.get(id)),
      prompts: prompts.filter((id) => !ofPrompts.get(id)),
    },
  }
}

export function allVersionCounts(): VersionCountsDelta {
  const { cursor } = startNewsRead(getDb(), 'version-counts', '')
  return { cursor, full: true, counts: getVersionCounts(visibleScope()) }
}

/** The whole list with the cursor for its news, a slice at a time. */
export function startWholeList<Name extends WindowList>(name: Name) {
  const list = WINDOW_LISTS[name] as List<unknown> as List<ItemOf<Name>>
  const { cursor } = startNewsRead(getDb(), name, '')
  return { cursor, slices: readList(list, visibleScope()) }
}

export function wholeList<Name extends WindowList>(name: Name): ListNews<ItemOf<Name>> {
  const { cursor, slices } = startWholeList(name)
  return { cursor, full: true, items: [...slices].flat() }
}

/** Gives the id of the item that stands right before a row's in the list; null for the first. */
function predecessorReader({ table, where, order: { column, newestFirst } }: List<unknown>) {
  const scope = scopeSql(visibleScope(), NOT_BY_LIBRARY)
  const [before, direction] = newestFirst ? ['>', 'ASC'] : ['<', 'DESC']
  const query = getDb().prepare(`
    SELECT id FROM ${table} WHERE ${where} AND ${scope.sql}
      AND ${column} ${before}= ? AND (${column} ${before} ? OR rowid < ?)
    ORDER BY ${column} ${direction}, rowid DESC LIMIT 1`)
  return ({ place, number }: Row) => {
    const row = query.get(...scope.params, place, place, number)
    return row ? String(row.id) : null
  }
}

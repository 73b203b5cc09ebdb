/** Of two copies of an item one goes. The other takes over whatever names it or belongs to it. */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../../shared/items.ts'
import { deleteBlockCascade } from '../../../library/blocks/blocks.ts'
import { removeFolderRows } from '../../../library/folders.ts'
import { NAMES, nameNext, PLACES, REMARKS } from '../../../library/idColumns.ts'
import { deletePromptCascade } from '../../../library/prompts/prompts.ts'
import { IN_JSON_IDS } from '../../../storage/conditions.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import {
  finish,
  inParts,
  type Steps,
  stepsWithoutSyncCapture,
  withoutSyncCapture,
} from '../../../storage/transactions.ts'
import { fileEarlyArrivals } from '../items/folders.ts'
import { kindIn } from '../items/kinds.ts'
import { enqueue, enqueueNew, type ItemKey } from '../items/outbox.ts'

export const KIND_OF = {
  prompts: 'prompt',
  blocks: 'block',
  folders: 'folder',
  variables: 'variable',
} as const
export type Table = keyof typeof KIND_OF

/** From those that go to those that stay. */
type Spare = Record<'prompts' | 'blocks' | 'folders', ReadonlyMap<string, string>>

export function* giveWay(db: DatabaseSync, spare: Spare): Steps<void> {
  for (const table of ['prompts', 'blocks'] as const) {
    for (const [copy, item] of spare[table]) {
      moveMarks(db, table, copy, item)
      yield
    }
  }
  yield* pointTo(db, new Map([...spare.prompts, ...spare.blocks, ...spare.folders]))
  for (const table of ['prompts', 'blocks', 'folders'] as const) {
    yield* remove(db, table, [...spare[table].keys()])
  }
}

export function isInOwnLibrary(db: DatabaseSync, table: Table, id: string): boolean {
  const isLive = hasMarks(table) ? 'deleted_at IS NULL' : 'TRUE'
  const row = db.prepare(`SELECT 1 FROM ${table} WHERE id = ? AND workspace_id = ? AND ${isLive}`)
  return row.get(id, PERSONAL_LIBRARY_ID) !== undefined
}

export function hasMarks(table: Table): boolean {
  return table === 'prompts' || table === 'blocks'
}

function moveMarks(db: DatabaseSync, table: 'prompts' | 'blocks', copy: string, item: string) {
  db.prepare(`
    UPDATE ${table} SET rating = coalesce(${table}.rating, copy.rating),
      favorite = max(${table}.favorite, copy.favorite)
    FROM ${table} AS copy
    WHERE ${table}.id = ? AND copy.id = ? AND (copy.rating IS NOT NULL OR copy.favorite <> 0)`).run(
    item,
    copy,
  )
  // Where the copy is among the deleted items, its marks would be moved again.
  withoutSyncCapture(db, () =>
    db.prepare(`UPDATE ${table} SET rating = NULL, favorite = 0 WHERE id = ?`).run(copy),
  )
}

/**
 * Whatever names the copies names the items now, and so does the history of prompts. That is nobody's edit:
 * what others have written in it meanwhile counts.
 */
function* pointTo(db: DatabaseSync, items: ReadonlyMap<string, string>): Steps<void> {
  if (items.size === 0) return
  const changed = yield* stepsWithoutSyncCapture(db, nameItems(db, items))
  // The copies themselves are only on their way out.
  const staying = changed.filter(({ id }) => !items.has(id))
  enqueueNew(
    db,
    PERSONAL_LIBRARY_ID,
    staying.map((key) => ({ ...key, op: 'resend' })),
  )
}

/** Gives what names other items by that. */
function* nameItems(db: DatabaseSync, items: ReadonlyMap<string, string>): Steps<ItemKey[]> {
  const changed: ItemKey[] = []
  for (const [copy, item] of items) {
    changed.push(...fileAgain(db, copy, item))
    yield
  }
  const columns = [...NAMES, ...PLACES, ...REMARKS]
  for (const { table, id } of yield* nameNext(db, columns, [PERSONAL_LIBRARY_ID], items)) {
    const kind = kindIn(table)
    if (kind) changed.push({ kind, id })
  }
  return changed
}

/** What lay in a folder that has gone already. */
function fileAgain(db: DatabaseSync, copy: string, item: string): ItemKey[] {
  const waiting = db
    .prepare(`
      UPDATE sync_early_folders SET folder_id = ? WHERE library_id = ? AND folder_id = ?
      RETURNING kind, item_id AS id`)
    .all(item, PERSONAL_LIBRARY_ID, copy) as ItemKey[]
  if (waiting.length > 0) fileEarlyArrivals(db, PERSONAL_LIBRARY_ID, item)
  return waiting
}

/** Whatever anybody has written in them meanwhile, elsewhere, is newer than this and brings them back. */
export function* remove(db: DatabaseSync, table: Table, ids: readonly string[]): Steps<void> {
  const kind = KIND_OF[table]
  yield* inParts(ids, (part) => {
    const here = part.filter((id) => isInOwnLibrary(db, table, id))
    withoutSyncCapture(db, () => removeRows(db, table, here))
    for (const id of here) {
      const isKnown = readClock(db, PERSONAL_LIBRARY_ID, kind, id) !== null
      if (isKnown) enqueue(db, PERSONAL_LIBRARY_ID, kind, id, 'resend-delete')
    }
  })
}

function removeRows(db: DatabaseSync, table: Table, ids: readonly string[]) {
  if (table === 'prompts') deletePromptCascade(db, ids)
  else if (table === 'blocks') deleteBlockCascade(db, ids)
  else if (table === 'folders') finish(removeFolderRows(db, ids))
  else db.prepare(`DELETE FROM variables WHERE id ${IN_JSON_IDS}`).run(JSON.stringify(ids))
}

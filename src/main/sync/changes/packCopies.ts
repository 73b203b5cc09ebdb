/**
 * Whoever adds a pack on two computers has each of its items twice once they sync. The settings tell which
 * items are the pack's, and of two computers' settings only one's count. Of two copies of an item one gives
 * way then, as far as nobody has changed it, and the other takes over whatever names it or belongs to it.
 *
 * Computers hear of copies at different times. So which of the two stays must not depend on whose settings
 * count just then, or each copy would be gone in the end, removed on another computer.
 */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import {
  normalizePackItems,
  type PackItems,
  type PackRecord,
  readPackRecord,
} from '../../../shared/packs.ts'
import { deleteBlockCascade } from '../../library/blocks/blocks.ts'
import { removeFolderRows } from '../../library/folders.ts'
import { deletePromptCascade } from '../../library/prompts/prompts.ts'
import { IN_JSON_IDS } from '../../storage/conditions.ts'
import { deleteSetting, readSetting, writeSetting } from '../../storage/settingRows.ts'
import { getSettings, updateSettings } from '../../storage/settings.ts'
import { parseBlockRefs } from '../../storage/storedLists.ts'
import { withoutSyncCapture, withTransaction } from '../../storage/transactions.ts'
import { same } from '../format/canonical.ts'
import { readClock } from './clocks.ts'
import { fileEarlyArrivals } from './folders.ts'
import { enqueue, enqueueNew, type ItemKey } from './outbox.ts'
import { payloadHash } from './payloadHash.ts'

/** What settings said that don't count here, until their items are settled. */
const REPLACED = 'internal:replacedPackItems'

/** Of each list of a pack's record, which is named like the table of its items. */
const KIND_OF = {
  prompts: 'prompt',
  blocks: 'block',
  folders: 'folder',
  variables: 'variable',
} as const
type Table = keyof typeof KIND_OF

/** For a record of the packs that another one takes the place of. */
export function keepReplacedPackItems(record: unknown) {
  const packItems = normalizePackItems(record, null)
  if (Object.keys(packItems).length === 0) return
  writeSetting(REPLACED, [...readReplaced(), packItems])
}

function readReplaced(): PackItems[] {
  const stored = readSetting(REPLACED)
  return Array.isArray(stored) ? stored.map((record) => normalizePackItems(record, null)) : []
}

/** Once everything that the others have sent is here. */
export function mergePackCopies(db: DatabaseSync) {
  const replaced = readReplaced()
  if (replaced.length === 0) return
  withTransaction(db, () => {
    deleteSetting(REPLACED)
    const { packItems } = getSettings()
    const joined = normalizePackItems(packItems, null)
    for (const record of replaced) {
      for (const [packId, copies] of Object.entries(record)) {
        joined[packId] ??= readPackRecord({ version: copies.version })
        mergeItems(db, copies, joined[packId])
      }
    }
    removeSpareVariables(db, [...replaced, joined])
    if (!same(joined, packItems)) updateSettings({ packItems: joined })
  })
}

/** Leaves in `items` what stays. */
function mergeItems(db: DatabaseSync, copies: PackRecord, items: PackRecord) {
  const pairs = (table: 'prompts' | 'blocks' | 'folders') => {
    const settled = new Map<string, string>()
    for (const [packItemId, copy] of Object.entries(copies[table])) {
      const item = items[table][packItemId] ?? copy
      const [stays, goes] = isFirst(db, table, copy, item) ? [copy, item] : [item, copy]
      items[table][packItemId] = stays
      if (goes !== stays && isHere(db, table, stays)) settled.set(goes, stays)
    }
    const isSpare = (id: string) =>
      isHere(db, table, id) ? isUntouched(db, table, id) : hasGivenWay(db, table, id)
    return new Map([...settled].filter(([id]) => isSpare(id)))
  }
  const spare = { prompts: pairs('prompts'), blocks: pairs('blocks'), folders: pairs('folders') }
  for (const table of ['prompts', 'blocks'] as const) {
    for (const [copy, item] of spare[table]) moveMarks(db, table, copy, item)
  }
  pointTo(db, new Map([...spare.prompts, ...spare.blocks, ...spare.folders]))
  for (const table of ['prompts', 'blocks', 'folders'] as const) {
    remove(db, table, [...spare[table].keys()])
  }
  Object.assign(items.variables, { ...copies.variables, ...items.variables })
}

/** What is here comes before what isn't, and what others know before what has never left this computer. */
function isFirst(db: DatabaseSync, table: Table, id: string, other: string): boolean {
  for (const has of [isHere, isSent]) {
    const isSo = has(db, table, id)
    if (isSo !== has(db, table, other)) return isSo
  }
  return id < other
}

function isHere(db: DatabaseSync, table: Table, id: string): boolean {
  const isLive = hasMarks(table) ? 'deleted_at IS NULL' : 'TRUE'
  const row = db.prepare(`SELECT 1 FROM ${table} WHERE id = ? AND workspace_id = ? AND ${isLive}`)
  return row.get(id, PERSONAL_LIBRARY_ID) !== undefined
}

function isSent(db: DatabaseSync, table: Table, id: string): boolean {
  return (readClock(db, PERSONAL_LIBRARY_ID, KIND_OF[table], id)?.rowHash ?? null) !== null
}

/** Another computer has removed it as `remove` does. What a person deletes, or moves elsewhere, stays so. */
function hasGivenWay(db: DatabaseSync, table: Table, id: string): boolean {
  const elsewhere = db.prepare(`SELECT 1 FROM ${table} WHERE id = ? AND workspace_id <> ?`)
  const clock = readClock(db, PERSONAL_LIBRARY_ID, KIND_OF[table], id)
  return (
    clock?.rowHash === payloadHash({ op: 'delete', via: 'app', row: {} }) &&
    elsewhere.get(id, PERSONAL_LIBRARY_ID) === undefined
  )
}

/** Nobody has changed, filed or archived it, nor a block that it is built of. Marks and comments can move. */
function isUntouched(db: DatabaseSync, table: Table, id: string): boolean {
  const isActive = hasMarks(table) ? 'archived_at IS NULL' : 'TRUE'
  const row = db.prepare(`
    SELECT 1 FROM ${table} WHERE id = ? AND updated_at = created_at AND ${isActive}`)
  if (row.get(id) === undefined) return false
  return table !== 'prompts' || !isBuiltOfChanged(db, id)
}

function isBuiltOfChanged(db: DatabaseSync, promptId: string): boolean {
  const prompt = db.prepare('SELECT block_ids FROM prompts WHERE id = ?').get(promptId)
  const refs = parseBlockRefs(prompt?.block_ids as string | null) ?? []
  const changed = db.prepare(`
    SELECT 1 FROM blocks
    WHERE id ${IN_JSON_IDS} AND (updated_at <> created_at OR archived_at IS NOT NULL
      OR scoped_to_prompt_id IS NOT NULL AND id IN (
        SELECT entity_id FROM notes UNION SELECT entity_id FROM expected_outputs))`)
  return changed.get(JSON.stringify(refs.map(({ blockId }) => blockId))) !== undefined
}

function hasMarks(table: Table): boolean {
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

/** Where ids of items stand, alone or in a list; and what is sent when they change. */
const REFERENCES = [
  ['prompts', 'block_ids', 'prompt'],
  ['prompts', 'prompt_ids', 'prompt'],
  ['prompts', 'folder_id', 'prompt'],
  ['prompt_versions', 'block_ids', null],
  ['prompt_versions', 'prompt_ids', null],
  ['prompt_files', 'linked_prompt_id', 'skillFile'],
  ['blocks', 'folder_id', 'block'],
  ['folders', 'parent_id', 'folder'],
  ['notes', 'entity_id', 'note'],
  ['expected_outputs', 'entity_id', 'expectedOutput'],
  ['chat_conversations', 'skill_id', null],
  ['chat_messages', 'prompt_id', null],
] as const
const ID_RE = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/g

/**
 * Whatever names the copies names the items now, and so does the history of prompts. That is nobody's edit:
 * what others have written in it meanwhile counts.
 */
function pointTo(db: DatabaseSync, items: ReadonlyMap<string, string>) {
  if (items.size === 0) return
  const changed: ItemKey[] = []
  withoutSyncCapture(db, () => {
    for (const [copy, item] of items) changed.push(...fileAgain(db, copy, item))
    for (const [table, column, kind] of REFERENCES) {
      const update = db.prepare(`UPDATE ${table} SET ${column} = ? WHERE id = ?`)
      const rows = db
        .prepare(`SELECT id, ${column} AS text FROM ${table} WHERE ${column} IS NOT NULL`)
        .all()
      for (const { id, text } of rows) {
        const next = String(text).replace(ID_RE, (named) => items.get(named) ?? named)
        if (next === text) continue
        update.run(next, id)
        if (kind) changed.push({ kind, id: String(id) })
      }
    }
  })
  // The copies themselves are only on their way out.
  const staying = changed.filter(({ id }) => !items.has(id))
  enqueueNew(
    db,
    PERSONAL_LIBRARY_ID,
    staying.map((key) => ({ ...key, op: 'resend' })),
  )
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

/** Another one of the same name fills the same texts, with the value that somebody gave it. */
function removeSpareVariables(db: DatabaseSync, records: readonly PackItems[]) {
  const ofPacks = new Set(
    records.flatMap((packItems) =>
      Object.values(packItems).flatMap(({ variables }) => Object.values(variables)),
    ),
  )
  const others = db.prepare(`
    SELECT other.id FROM variables AS copy JOIN variables AS other
      ON other.workspace_id = copy.workspace_id AND lower(other.name) = lower(copy.name)
        AND other.id <> copy.id
    WHERE copy.id = ? AND copy.workspace_id = ?`)
  for (const id of ofPacks) {
    if (!isUntouched(db, 'variables', id)) continue
    const staysFor = (other: string) =>
      !ofPacks.has(other) ||
      !isUntouched(db, 'variables', other) ||
      isFirst(db, 'variables', other, id)
    const isSpare = others.all(id, PERSONAL_LIBRARY_ID).some((row) => staysFor(String(row.id)))
    if (isSpare) remove(db, 'variables', [id])
  }
}

/** Whatever anybody has written in them meanwhile, elsewhere, is newer than this and brings them back. */
function remove(db: DatabaseSync, table: Table, ids: readonly string[]) {
  const kind = KIND_OF[table]
  const here = ids.filter((id) => isHere(db, table, id))
  withoutSyncCapture(db, () => removeRows(db, table, here))
  for (const id of here) {
    const isKnown = readClock(db, PERSONAL_LIBRARY_ID, kind, id) !== null
    if (isKnown) enqueue(db, PERSONAL_LIBRARY_ID, kind, id, 'resend-delete')
  }
}

function removeRows(db: DatabaseSync, table: Table, ids: readonly string[]) {
  if (table === 'prompts') deletePromptCascade(db, ids)
  else if (table === 'blocks') deleteBlockCascade(db, ids)
  else if (table === 'folders') removeFolderRows(db, ids)
  else db.prepare(`DELETE FROM variables WHERE id ${IN_JSON_IDS}`).run(JSON.stringify(ids))
}

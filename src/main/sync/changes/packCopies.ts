/**
 * Whoever adds a pack on two computers and joins them later has each of its items twice. The settings
 * tell which items are the pack's, and of two computers' settings only one's count. The items that the
 * other one's name give way then, as far as nobody has touched them.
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
import { readClock } from './clocks.ts'
import { enqueue } from './outbox.ts'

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
  const earlier = normalizePackItems(readSetting(REPLACED), null)
  writeSetting(REPLACED, { ...packItems, ...earlier })
}

/** Once everything that the others have sent is here. */
export function mergePackCopies(db: DatabaseSync) {
  const stored = readSetting(REPLACED)
  if (stored === null) return
  const replaced = normalizePackItems(stored, null)
  withTransaction(db, () => {
    deleteSetting(REPLACED)
    const { packItems } = getSettings()
    for (const [packId, copies] of Object.entries(replaced)) {
      const items = packItems[packId] ?? readPackRecord({})
      mergeItems(db, copies, items)
      for (const id of [...Object.values(copies.variables), ...Object.values(items.variables)]) {
        if (isSpareVariable(db, id)) remove(db, 'variables', [id])
      }
    }
    const joined = withMissing(db, packItems, replaced)
    if (joined) updateSettings({ packItems: joined })
  })
}

/** Prompts first: one that is built of a changed block isn't what the pack brought any more. */
function mergeItems(db: DatabaseSync, copies: PackRecord, items: PackRecord) {
  const pairs = (table: 'prompts' | 'blocks' | 'folders') =>
    Object.entries(copies[table]).flatMap(([packItemId, copy]): [string, string][] => {
      const item = items[table][packItemId]
      const isTwice = item !== undefined && item !== copy && isHere(db, table, item)
      return isTwice && isHere(db, table, copy) ? [[copy, item]] : []
    })
  const blocks = Map.groupBy(pairs('blocks'), ([copy]) => isUntouched(db, 'blocks', copy))
  const changed = new Set(blocks.get(false)?.map(([copy]) => copy))
  const isAsAdded = ([copy]: [string, string]) =>
    isUntouched(db, 'prompts', copy) && !blocksOf(db, copy).some((id) => changed.has(id))
  const spare = {
    prompts: new Map(pairs('prompts').filter(isAsAdded)),
    blocks: new Map(blocks.get(true)),
    folders: new Map(pairs('folders').filter(([copy]) => isUntouched(db, 'folders', copy))),
  }
  remove(db, 'prompts', [...spare.prompts.keys()])
  remove(db, 'blocks', [...spare.blocks.keys()])
  pointTo(db, new Map([...spare.prompts, ...spare.blocks, ...spare.folders]))
  remove(db, 'folders', [...spare.folders.keys()])
}

function isHere(db: DatabaseSync, table: Table, id: string): boolean {
  const isLive = hasMarks(table) ? 'deleted_at IS NULL' : 'TRUE'
  const row = db.prepare(`SELECT 1 FROM ${table} WHERE id = ? AND workspace_id = ? AND ${isLive}`)
  return row.get(id, PERSONAL_LIBRARY_ID) !== undefined
}

/** Nobody has changed, filed, archived or marked it, or written anything to it. */
function isUntouched(db: DatabaseSync, table: Table, id: string): boolean {
  const isUnmarked = hasMarks(table)
    ? `archived_at IS NULL AND rating IS NULL AND favorite = 0
      AND id NOT IN (SELECT entity_id FROM notes UNION SELECT entity_id FROM expected_outputs)`
    : 'TRUE'
  const row = db.prepare(`
    SELECT 1 FROM ${table} WHERE id = ? AND updated_at = created_at AND ${isUnmarked}`)
  return row.get(id) !== undefined
}

function hasMarks(table: Table): boolean {
  return table === 'prompts' || table === 'blocks'
}

function blocksOf(db: DatabaseSync, promptId: string): string[] {
  const prompt = db.prepare('SELECT block_ids FROM prompts WHERE id = ?').get(promptId)
  return (parseBlockRefs(prompt?.block_ids as string | null) ?? []).map(({ blockId }) => blockId)
}

/** Another one of the same name fills the same texts, with the value that somebody gave it. */
function isSpareVariable(db: DatabaseSync, id: string): boolean {
  const twin = db.prepare(`
    SELECT 1 FROM variables AS copy JOIN variables AS other
      ON other.workspace_id = copy.workspace_id AND lower(other.name) = lower(copy.name)
        AND other.id <> copy.id
    WHERE copy.id = ? AND copy.workspace_id = ?`)
  return isUntouched(db, 'variables', id) && twin.get(id, PERSONAL_LIBRARY_ID) !== undefined
}

/** Where ids of items stand, alone or in a list. */
const REFERENCES = [
  ['prompts', 'block_ids'],
  ['prompts', 'prompt_ids'],
  ['prompts', 'folder_id'],
  ['prompt_versions', 'block_ids'],
  ['prompt_versions', 'prompt_ids'],
  ['prompt_files', 'linked_prompt_id'],
  ['blocks', 'folder_id'],
  ['folders', 'parent_id'],
  ['chat_conversations', 'skill_id'],
  ['chat_messages', 'prompt_id'],
]
const ID_RE = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/g

/** Whatever names the copies names the items now, and so does the history of prompts. */
function pointTo(db: DatabaseSync, items: ReadonlyMap<string, string>) {
  if (items.size === 0) return
  for (const [table, column] of REFERENCES) {
    const update = db.prepare(`UPDATE ${table} SET ${column} = ? WHERE id = ?`)
    const rows = db
      .prepare(`SELECT id, ${column} AS text FROM ${table} WHERE ${column} IS NOT NULL`)
      .all()
    for (const { id, text } of rows) {
      const next = String(text).replace(ID_RE, (named) => items.get(named) ?? named)
      if (next !== text) update.run(next, id)
    }
  }
}

/** Whatever anybody has written in them meanwhile, elsewhere, is newer than this and brings them back. */
function remove(db: DatabaseSync, table: Table, ids: readonly string[]) {
  const kind = KIND_OF[table]
  withoutSyncCapture(db, () => removeRows(db, table, ids))
  for (const id of ids) {
    const isSent = readClock(db, PERSONAL_LIBRARY_ID, kind, id) !== null
    if (isSent) enqueue(db, PERSONAL_LIBRARY_ID, kind, id, 'resend-delete')
  }
}

function removeRows(db: DatabaseSync, table: Table, ids: readonly string[]) {
  if (table === 'prompts') deletePromptCascade(db, ids)
  else if (table === 'blocks') deleteBlockCascade(db, ids)
  else if (table === 'folders') removeFolderRows(db, ids)
  else db.prepare(`DELETE FROM variables WHERE id ${IN_JSON_IDS}`).run(JSON.stringify(ids))
}

/** The record with what was added here alone, or is left here alone. Null when it has it all. */
function withMissing(
  db: DatabaseSync,
  packItems: PackItems,
  replaced: PackItems,
): PackItems | null {
  const joined = normalizePackItems(packItems, null)
  let isNew = false
  for (const [packId, copies] of Object.entries(replaced)) {
    for (const table of Object.keys(KIND_OF) as Table[]) {
      for (const [packItemId, copy] of Object.entries(copies[table])) {
        const item = packItems[packId]?.[table][packItemId]
        if ((item !== undefined && isHere(db, table, item)) || !isHere(db, table, copy)) continue
        joined[packId] ??= readPackRecord({ version: copies.version })
        joined[packId][table][packItemId] = copy
        isNew = true
      }
    }
  }
  return isNew ? joined : null
}

/**
 * Whoever adds a pack on two computers has each of its items twice once they sync. The settings tell which
 * items are the pack's, and of two computers' settings only one's count. Of two copies of an item one gives
 * way then, as far as nobody has changed it, and the other takes over whatever names it or belongs to it.
 *
 * Computers hear of copies at different times. So which of the two stays must not depend on whose settings
 * count just then, or each copy would be gone in the end, removed on another computer.
 */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../../shared/items.ts'
import {
  normalizePackItems,
  type PackItems,
  type PackRecord,
  readPackRecord,
} from '../../../../shared/packs.ts'
import { IN_JSON_IDS } from '../../../storage/conditions.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { deleteSetting, readSetting, writeSetting } from '../../../storage/settingRows.ts'
import { getSettings, updateSettings } from '../../../storage/settings.ts'
import { parseBlockRefs } from '../../../storage/storedLists.ts'
import { finish, withTransaction } from '../../../storage/transactions.ts'
import { same } from '../../format/canonical.ts'
import { payloadHash } from '../items/payloadHash.ts'
import { giveWay, hasMarks, isInOwnLibrary, KIND_OF, remove, type Table } from './givingWay.ts'

/** What settings said that don't count here, until their items are settled. */
const REPLACED = 'internal:replacedPackItems'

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
      if (goes !== stays && isInOwnLibrary(db, table, stays)) settled.set(goes, stays)
    }
    const isSpare = (id: string) =>
      isInOwnLibrary(db, table, id) ? isUntouched(db, table, id) : hasGivenWay(db, table, id)
    return new Map([...settled].filter(([id]) => isSpare(id)))
  }
  const spare = { prompts: pairs('prompts'), blocks: pairs('blocks'), folders: pairs('folders') }
  finish(giveWay(db, spare))
  Object.assign(items.variables, { ...copies.variables, ...items.variables })
}

/** What is here comes before what isn't, and what others know before what has never left this computer. */
function isFirst(db: DatabaseSync, table: Table, id: string, other: string): boolean {
  for (const has of [isInOwnLibrary, isSent]) {
    const isSo = has(db, table, id)
    if (isSo !== has(db, table, other)) return isSo
  }
  return id < other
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
    if (isSpare) finish(remove(db, 'variables', [id]))
  }
}

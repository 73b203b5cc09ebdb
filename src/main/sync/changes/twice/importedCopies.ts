/**
 * Who carries a library to a new computer in a file, and joins it later, would have everything twice:
 * what is imported has new ids. So an import remembers what each copy was made from, and once that has
 * arrived, or is known to have moved to a team, the copies that nobody has changed give way.
 */

import type { DatabaseSync } from 'node:sqlite'
import { isPlainObject } from '../../../../shared/isPlainObject.ts'
import { PERSONAL_LIBRARY_ID } from '../../../../shared/items.ts'
import { deleteExpectedOutputs } from '../../../library/expectedOutputs.ts'
import { IN_JSON_IDS } from '../../../storage/conditions.ts'
import { writeWhole } from '../../../storage/longTransaction.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { deleteSetting, readSetting, writeSetting } from '../../../storage/settingRows.ts'
import { parseBlockRefs } from '../../../storage/storedLists.ts'
import { type Steps, withoutSyncCapture } from '../../../storage/transactions.ts'
import { giveWay, hasMarks, isInOwnLibrary, KIND_OF, remove, type Table } from './givingWay.ts'

const COPIES = 'internal:importedCopies'

/** What tells that a row was changed since. */
const STATES = {
  prompts: "updated_at || ifnull(archived_at, '')",
  blocks: "updated_at || ifnull(archived_at, '')",
  folders: 'updated_at',
  variables: 'updated_at',
  notes: 'updated_at',
  expected_outputs: 'created_at',
} as const
type CopiedTable = keyof typeof STATES

/** Of each copy, by its id: what it was made from, and how it was then. */
type Copies = Record<CopiedTable, Record<string, [original: string, state: string]>>

const ROWS_AT_ONCE = 500

/** `made`: from the ids in the file to the new ones. Inside the transaction of the import. */
export function* rememberCopies(
  db: DatabaseSync,
  made: Record<CopiedTable, Readonly<Record<string, string>>>,
): Steps<void> {
  const personal = db.prepare('SELECT location FROM libraries WHERE id = ?')
  // Who imports into a library that has joined already wants a second copy.
  if (personal.get(PERSONAL_LIBRARY_ID)?.location !== null) return
  const copies = readCopies()
  for (const table of Object.keys(STATES) as CopiedTable[]) {
    const all = Object.entries(made[table])
    for (let start = 0; start < all.length; start += ROWS_AT_ONCE) {
      const some = all.slice(start, start + ROWS_AT_ONCE)
      const states = statesOf(db, table, some.flat())
      for (const [original, copy] of some) {
        const state = states.get(copy)
        // Beside what it was made from, a copy is wanted: it may hold what was lost there.
        if (state !== undefined && !states.has(original)) copies[table][copy] = [original, state]
      }
      yield
    }
  }
  writeSetting(COPIES, copies)
}

/** Once everything that the others have sent is here. */
export async function mergeImportedCopies() {
  if (readSetting(COPIES) === null) return
  await writeWhole(true, mergeCopies)
}

function* mergeCopies(db: DatabaseSync): Steps<void> {
  const copies = readCopies()
  deleteSetting(COPIES)
  const untouched = (table: CopiedTable) => {
    const states = statesOf(db, table, Object.keys(copies[table]))
    return new Map(
      Object.entries(copies[table]).flatMap(([copy, [original, state]]) =>
        states.get(copy) === state ? [[copy, original]] : [],
      ),
    )
  }
  function* spareIn(table: Table): Steps<Map<string, string>> {
    const spare = untouched(table)
    for (const [copy, original] of spare) {
      const isSpare =
        isInOwnLibrary(db, table, copy) &&
        (isInOwnLibrary(db, table, original) || hasMovedOn(db, table, original))
      if (!isSpare) spare.delete(copy)
      yield
    }
    return spare
  }
  const blocks = yield* spareIn('blocks')
  const prompts = yield* spareIn('prompts')
  const parts = partsOfPrompts(db)
  const isChanged = (blockId: string) => blockId in copies.blocks && !blocks.has(blockId)
  for (const copy of prompts.keys()) {
    if (parts.named.get(copy)?.some(isChanged)) prompts.delete(copy)
  }
  // A prompt that stays keeps its own blocks.
  for (const [blockId, promptId] of parts.owners) if (!prompts.has(promptId)) blocks.delete(blockId)

  removeRemarks(db, [...prompts.keys(), ...blocks.keys()], {
    notes: [...untouched('notes').keys()],
    expected_outputs: [...untouched('expected_outputs').keys()],
  })
  yield* giveWay(db, { prompts, blocks, folders: yield* spareIn('folders') })
  yield* remove(db, 'variables', [...(yield* spareIn('variables')).keys()])
}

/** From the personal library to one that is here as well. */
function hasMovedOn(db: DatabaseSync, table: Table, id: string): boolean {
  if (!hasMarks(table) || !readClock(db, PERSONAL_LIBRARY_ID, KIND_OF[table], id)) return false
  const elsewhere = db.prepare(`
    SELECT 1 FROM ${table} WHERE id = ? AND workspace_id <> ? AND deleted_at IS NULL`)
  return elsewhere.get(id, PERSONAL_LIBRARY_ID) !== undefined
}

function readCopies(): Copies {
  const stored = readSetting(COPIES)
  const record = isPlainObject(stored) ? stored : {}
  const tables = Object.keys(STATES).map((table) => [table, record[table] ?? {}])
  return Object.fromEntries(tables) as Copies
}

function statesOf(db: DatabaseSync, table: CopiedTable, ids: readonly string[]) {
  const rows = db
    .prepare(`
      SELECT id, ${STATES[table]} AS state FROM ${table} WHERE workspace_id = ? AND id ${IN_JSON_IDS}`)
    .all(PERSONAL_LIBRARY_ID, JSON.stringify(ids))
  return new Map(rows.map(({ id, state }) => [String(id), String(state)]))
}

/** The blocks that each prompt names, and the prompt of each embedded block. */
function partsOfPrompts(db: DatabaseSync) {
  const prompts = db
    .prepare('SELECT id, block_ids AS refs FROM prompts WHERE workspace_id = ?')
    .all(PERSONAL_LIBRARY_ID) as { id: string; refs: string | null }[]
  const owned = db
    .prepare(`
      SELECT id, scoped_to_prompt_id AS promptId FROM blocks
      WHERE workspace_id = ? AND scoped_to_prompt_id IS NOT NULL`)
    .all(PERSONAL_LIBRARY_ID)
  return {
    named: new Map(
      prompts.map(({ id, refs }) => [id, (parseBlockRefs(refs) ?? []).map((ref) => ref.blockId)]),
    ),
    owners: owned.map(({ id, promptId }) => [String(id), String(promptId)] as const),
  }
}

/** Those that came with the copies: the items have them already. Later ones go on with the items. */
function removeRemarks(
  db: DatabaseSync,
  itemIds: readonly string[],
  ids: Record<'notes' | 'expected_outputs', readonly string[]>,
) {
  const ofItems = (table: keyof typeof ids) =>
    db
      .prepare(`SELECT id FROM ${table} WHERE id ${IN_JSON_IDS} AND entity_id ${IN_JSON_IDS}`)
      .all(JSON.stringify(ids[table]), JSON.stringify(itemIds))
      .map((row) => String(row.id))
  withoutSyncCapture(db, () => {
    db.prepare(`DELETE FROM notes WHERE id ${IN_JSON_IDS}`).run(JSON.stringify(ofItems('notes')))
    deleteExpectedOutputs(ofItems('expected_outputs'))
  })
}

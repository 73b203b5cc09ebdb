/**
 * Computers with an older version of the application leave out the columns that they don't know,
 * which `KINDS` has as `kept`: the row here keeps its own. Such a column was last changed before
 * its row was, so it has a clock of its own until a change brings it again. A change that comes
 * late may lose against the row, and still be the last one that has the column.
 */

import type { DatabaseSync, SQLInputValue } from 'node:sqlite'
import type { PromptFormat } from '../../../../shared/items.ts'
import { parseJson } from '../../../../shared/json/parseJson.ts'
import { deriveCategory, isKindWord } from '../../../../shared/text/categories.ts'
import {
  parseStoredChoiceList,
  relabelChoices,
  storedChoiceLabels,
} from '../../../../shared/text/choices.ts'
import type { Row } from '../../../storage/records.ts'
import { forget, recall, remember } from '../../../storage/remembered/recall.ts'
import { updateRow } from '../../../storage/rows.ts'
import { heldClock, newer } from '../items/clocks.ts'
import { plainValue, storedValue } from '../items/columns.ts'
import { KINDS, type Kind } from '../items/kinds.ts'
import { waitingRow } from '../items/outbox.ts'
import type { ChangeMeta, ChangePayload, SyncedKind } from '../items/payload.ts'

/** Only ever grows, so that all computers come to the same whatever the order of the changes. */
export function mergeFormat(...formats: unknown[]): PromptFormat {
  if (formats.includes('markdown')) return 'markdown'
  return formats.includes('set') ? 'set' : 'standard'
}

/** Whether a prompt of the format can be saved that way. */
export function fitsFormat(format: PromptFormat, saveMode: unknown): boolean {
  if (format === 'markdown') return saveMode === 'static'
  return format === 'set' ? saveMode === 'dynamic' : true
}

type ItemChange = ChangePayload & { kind: SyncedKind }
type Plain = Record<string, unknown>

/** In the values that are about to be written for a change. `row` is the stored one, if there is any. */
export function keepLeftOut(
  payload: ItemChange,
  values: Record<string, SQLInputValue>,
  row: Row | null,
) {
  const { kind, row: sent } = payload
  const columns = leftOut(payload)
  if (columns.length === 0) return
  const before = row && plainOf(kind, row)
  for (const column of columns) {
    const value = valueLeft(column, sent, before)
    // One that can't be read stays as it is.
    if (typeof value === 'symbol') delete values[column]
    else values[column] = storedValue(KINDS[kind], column, value)
  }
}

/** For a change that counts, before the item's clock is set to it. `wasHere`: the item was, before it. */
export function noteLeftOut(
  db: DatabaseSync,
  libraryId: string,
  payload: ItemChange,
  wasHere: boolean,
) {
  const { kind, id, row } = payload
  if (Object.keys(row).length === 0) return
  for (const column of keptColumns(kind)) {
    if (Object.hasOwn(row, column)) forget(db, libraryId, 'column', [id, column])
  }
  for (const column of leftOut(payload)) {
    if (recall(db, libraryId, 'column', [id, column])) continue
    const before = (wasHere && heldClock(db, libraryId, kind, id)) || NEVER
    remember(db, libraryId, 'column', [id, column], before)
  }
}

/** From a change that has lost: what no later one says. `here` is the item's row. */
export function fillLeftOut(
  db: DatabaseSync,
  libraryId: string,
  { kind, id, row: sent }: ItemChange,
  { ts, deviceId }: ChangeMeta,
  here: Row,
) {
  const stamp = { ts, deviceId, seed: 0 }
  for (const column of keptColumns(kind)) {
    const clock = recall(db, libraryId, 'column', [id, column])
    if (!clock || !Object.hasOwn(sent, column) || !newer(stamp, clock)) continue
    const plain = plainOf(kind, here)
    // A save that waits here may have changed it too.
    const isOpen = clock.ts === NEVER.ts && isUnset(column, plain)
    if (!isOpen && waitingRow(db, libraryId, kind, id)) continue
    const value = storedValue(KINDS[kind], column, valueLeft(column, plain, sent))
    updateRow(db, KINDS[kind].table, id, { [column]: value })
    remember(db, libraryId, 'column', [id, column], stamp)
  }
}

/**
 * The columns of an item of which nothing has arrived yet, and nothing was saved here. To send them
 * would empty them everywhere.
 */
export function unknownColumns(db: DatabaseSync, kind: SyncedKind, here: Row): readonly string[] {
  const [id, libraryId] = [String(here.id), String(here.workspace_id)]
  const open = keptColumns(kind).filter(
    (column) => recall(db, libraryId, 'column', [id, column])?.ts === NEVER.ts,
  )
  if (open.length === 0) return []
  const plain = plainOf(kind, here)
  return open.filter((column) => isUnset(column, plain))
}

/** The columns that a change says nothing of. */
function leftOut({ kind, row }: ItemChange): readonly string[] {
  return keptColumns(kind).filter((column) => !Object.hasOwn(row, column))
}

/** What stands in such a column after the change. `before` is the item as it was, if it was there. */
function valueLeft(column: string, sent: Plain, before: Plain | null): unknown {
  if (column === 'category') return olderPcCategory(sent, before)
  if (column === 'choice_labels') return olderPcChoiceLabels(sent, before)
  return before?.[column] ?? null
}

/** The clock of a column that came with no change so far. */
const NEVER = { ts: '', deviceId: '', seed: 0 }

function keptColumns(kind: SyncedKind): readonly string[] {
  const { kept = [] }: Kind = KINDS[kind]
  return kept
}

/** A text that can't be read stays the symbol for that. */
function plainOf(kind: SyncedKind, row: Row): Plain {
  const columns = Object.keys(KINDS[kind].columns)
  return Object.fromEntries(
    columns.map((column) => [column, plainValue(KINDS[kind], column, row[column])]),
  )
}

function isUnset(column: string, plain: Plain): boolean {
  return plain[column] === valueLeft(column, plain, null)
}

/** The category that a change from before there were categories leaves behind. */
function olderPcCategory(sent: Plain, before: Plain | null): string {
  const type = String(sent.prompt_type)
  const format = mergeFormat(before?.format, sent.format)
  if (!before) return deriveCategory(format, type)
  const typeBefore = String(before.prompt_type)
  if (type !== typeBefore && !isKindWord(type)) return type
  return typeof before.category === 'string' ? before.category : deriveCategory(format, typeBefore)
}

/** The labels that stay when a change from before there were labels brings a list of choices. */
function olderPcChoiceLabels({ choices }: Plain, before: Plain | null): string {
  const { choices: choicesBefore, choice_labels: labels } = before ?? {}
  const values = parseJson(String(choices))
  if (typeof choicesBefore !== 'string' || typeof labels !== 'string' || !Array.isArray(values)) {
    return ''
  }
  return storedChoiceLabels(relabelChoices(values, parseStoredChoiceList(choicesBefore, labels)))
}

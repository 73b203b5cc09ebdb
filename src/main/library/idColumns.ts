/**
 * Where ids of items stand, alone or in a list. An item may go on under another id, and then it depends on the
 * column what becomes of the old one: so each column with such ids belongs into one of these lists.
 */

import type { DatabaseSync } from 'node:sqlite'
import { isPlainObject } from '../../shared/isPlainObject.ts'
import { parseJson } from '../../shared/json/parseJson.ts'
import { IN_JSON_IDS } from '../storage/conditions.ts'
import { encryptString, isEncrypted, readText, UNREADABLE } from '../storage/encryption.ts'
import { updateRow } from '../storage/rows.ts'
import type { Steps } from '../storage/transactions.ts'

type IdColumn = readonly [table: string, column: string]

/** These name an item, and name from then on what has taken its place. */
export const NAMES: readonly IdColumn[] = [
  ['prompts', 'block_ids'],
  ['prompts', 'prompt_ids'],
  ['prompt_versions', 'block_ids'],
  ['prompt_versions', 'prompt_ids'],
  ['prompt_versions', 'files'],
  ['prompt_files', 'linked_prompt_id'],
  ['chat_conversations', 'skill_id'],
  ['chat_messages', 'prompt_id'],
  ['ai_runs', 'item_id'],
]

/** Comments and expected outputs stay with the old item, unless that goes. */
export const REMARKS: readonly IdColumn[] = [
  ['notes', 'entity_id'],
  ['expected_outputs', 'entity_id'],
]

/** An item and these have their ids together. */
export const PARTS: readonly IdColumn[] = [
  ['blocks', 'scoped_to_prompt_id'],
  ['block_versions', 'block_id'],
  ['prompt_versions', 'prompt_id'],
  ['prompt_versions', 'embedded_blocks'],
  ['prompt_files', 'prompt_id'],
  ['prompt_file_versions', 'file_id'],
  ['prompt_file_versions', 'prompt_id'],
  ['item_ratings', 'entity_id'],
]

export const PLACES: readonly IdColumn[] = [
  ['prompts', 'folder_id'],
  ['blocks', 'folder_id'],
  ['folders', 'parent_id'],
]

/** The library of a row, where it has no column for that. */
const LIBRARY_OF: Readonly<Record<string, string>> = {
  prompt_versions: '(SELECT workspace_id FROM prompts WHERE prompts.id = prompt_id)',
  chat_messages: '(SELECT workspace_id FROM chat_conversations AS c WHERE c.id = conversation_id)',
}

type NamingRow = { table: string; id: string }

/**
 * What stands in these columns of some libraries names the next items, by the ids of those before. Gives the
 * rows that have changed. `isMeant` may leave some out.
 */
export function* nameNext(
  db: DatabaseSync,
  columns: readonly IdColumn[],
  libraryIds: readonly string[],
  ids: ReadonlyMap<string, string>,
  isMeant = (_row: NamingRow) => true,
): Steps<NamingRow[]> {
  const changed: NamingRow[] = []
  if (ids.size === 0) return changed
  for (const [table, column] of columns) {
    const rows = db
      .prepare(`
        SELECT id, ${column} AS stored FROM ${table}
        WHERE ${column} IS NOT NULL AND ${LIBRARY_OF[table] ?? 'workspace_id'} ${IN_JSON_IDS}`)
      .all(JSON.stringify(libraryIds))
    for (const { id, stored } of rows) {
      const row = { table, id: String(id) }
      const next = withIds(String(stored), ids)
      if (next === stored || !isMeant(row)) continue
      updateRow(db, table, row.id, { [column]: next })
      changed.push(row)
      yield
    }
  }
  return changed
}

/** What names items in the entries of these lists. All else in them is words, which may look like an id. */
const ID_MEMBERS = new Set(['id', 'blockId', 'promptId', 'versionId', 'linkedPromptId'])

/** The very same text where none of the ids stands in it. */
export function withIds(stored: string, ids: ReadonlyMap<string, string>): string {
  const text = isEncrypted(stored) ? readText(stored) : stored
  if (text === UNREADABLE) return stored
  const next = ids.get(text) ?? listWithIds(text, ids)
  if (next === text) return stored
  return text === stored ? next : encryptString(next)
}

function listWithIds(text: string, ids: ReadonlyMap<string, string>): string {
  const list = text.startsWith('[') ? parseJson(text) : null
  if (!Array.isArray(list)) return text
  let isNamed = false
  const nextOf = (id: unknown) => {
    const next = typeof id === 'string' ? ids.get(id) : undefined
    isNamed ||= next !== undefined
    return next ?? id
  }
  const next = list.map((entry: unknown) => {
    if (!isPlainObject(entry)) return nextOf(entry)
    const members = Object.entries(entry)
    return Object.fromEntries(members.map(([k, v]) => [k, ID_MEMBERS.has(k) ? nextOf(v) : v]))
  })
  return isNamed ? JSON.stringify(next) : text
}

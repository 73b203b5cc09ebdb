import { getBlocks } from '../../../src/main/library/blocks/blocks.ts'
import {
  withBlockLibraryFields,
  withPromptLibraryFields,
} from '../../../src/main/library/libraryFields.ts'
import { getPrompts } from '../../../src/main/library/prompts/prompts.ts'
import { getConfig } from '../../../src/main/storage/config.ts'
import { getDb } from '../../../src/main/storage/database.ts'
import { readText } from '../../../src/main/storage/encryption.ts'
import { SYNCED_PREFERENCE_KEYS } from '../../../src/main/sync/changes/arriving/preferences.ts'
import { KINDS, VERSIONS } from '../../../src/main/sync/changes/items/kinds.ts'
import { allItems } from '../../../src/main/sync/changes/items/outbox.ts'
import { capturePayload } from '../../../src/main/sync/changes/sending/capture.ts'

/**
 * All that a library holds for this member, by a name for each thing. Deleted items aren't part of
 * it, with all that belongs to them: where one never arrived, there is nothing to delete. `without`
 * are the ids of what is only on some computers.
 */
export function libraryState(
  libraryId: string,
  memberId: string,
  without: ReadonlySet<string> = new Set(),
): Record<string, unknown> {
  const db = getDb()
  const state: Record<string, unknown> = {}
  /** What belongs to an item, and to which. */
  const owned = new Map<string, string>()
  for (const { kind, id } of allItems(db, libraryId)) {
    if (without.has(id)) continue
    const payload = capturePayload(db, libraryId, kind, id, 'upsert')
    if (payload === null || typeof payload === 'symbol') throw new Error(`No ${kind} ${id}`)
    const { op, via, row, attachments } = payload
    if (kind === 'rating') state[`rating ${id} ${memberId}`] = row.value
    else if (op !== 'delete') state[`${kind} ${id}`] = { via, row, attachments }
    const owner = row.entity_id ?? row.prompt_id
    if (owner !== undefined) owned.set(`${kind} ${id}`, String(owner))
  }
  for (const table of ['blocks', 'prompts']) {
    const rows = db
      .prepare(`SELECT * FROM ${table} WHERE workspace_id = ? AND deleted_at IS NULL`)
      .all(libraryId)
    for (const row of rows) {
      if (without.has(String(row.id))) continue
      state[`place ${row.id}`] = without.has(String(row.folder_id)) ? null : row.folder_id
      state[`favorite ${row.id} ${memberId}`] = row.favorite
    }
  }
  for (const row of db.prepare('SELECT * FROM folders WHERE workspace_id = ?').all(libraryId)) {
    if (without.has(String(row.id))) continue
    state[`place ${row.id}`] = without.has(String(row.parent_id)) ? null : row.parent_id
  }
  // Those that others gave before an item came into the personal library mean nothing there.
  const ratings = db
    .prepare("SELECT * FROM item_ratings WHERE library_id = ? AND library_id <> 'local'")
    .all(libraryId)
  for (const row of ratings) state[`rating ${row.entity_id} ${row.member_id}`] = row.rating
  const shown = [
    ...withBlockLibraryFields(getBlocks(libraryId)),
    ...withPromptLibraryFields(getPrompts(libraryId)),
  ]
  for (const { id, teamRating } of shown) if (!without.has(id)) state[`stars ${id}`] = teamRating
  for (const key of Object.keys(state)) {
    const [kind, id] = key.split(' ')
    const owner = kind === 'rating' ? id : owned.get(key)
    if (owner !== undefined && !(`place ${owner}` in state)) delete state[key]
  }
  if (libraryId !== 'local') return state
  for (const key of SYNCED_PREFERENCE_KEYS) {
    const payload = capturePayload(db, libraryId, 'preference', key, 'upsert')
    if (payload === null || typeof payload === 'symbol') throw new Error(`No ${key}`)
    state[`preference ${key}`] = payload.row.value
  }
  return state
}

/** Every text that stands in an item or in its history, and the person's block types. */
export function textsOf(): string {
  const tables = [...Object.values(KINDS), ...Object.values(VERSIONS)]
  const items = tables.flatMap(({ table, encrypted }) =>
    encrypted.flatMap((column) =>
      getDb()
        .prepare(`SELECT ${column} AS text FROM ${table} WHERE ${column} IS NOT NULL`)
        .all()
        .map(({ text }) => String(readText(String(text)))),
    ),
  )
  return [...items, ...getConfig().blockTypes].join('\n')
}

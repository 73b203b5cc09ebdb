/**
 * What a library had before it was synced, or before this version could send it, is queued once.
 * The caller notes in the library's sync row that it has been done, in the same transaction.
 * `otherPcs` are all other computers of the member list: they send their own versions.
 */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../../shared/items.ts'
import type { Row } from '../../../storage/records.ts'
import { ENTRY_SETTINGS } from '../../../storage/settingEntries.ts'
import { readSetting, writeSetting } from '../../../storage/settingRows.ts'
import { withTransaction } from '../../../storage/transactions.ts'
import { SYNCED_PREFERENCE_KEYS } from '../arriving/preferences.ts'
import { KINDS, VERSIONS } from '../items/kinds.ts'
import { enqueueNew } from '../items/outbox.ts'
import type { OutboxRow, PayloadKind } from '../items/payload.ts'

/** Holds the sync id of the personal library that this computer's settings have been sent to. */
const SEEDED_SETTING = 'internal:preferencesSeeded'

/** Favourite marks and, in the personal library, the history of blocks and prompts. */
export function seedMirror(db: DatabaseSync, libraryId: string, otherPcs: readonly string[]) {
  for (const kind of ['block', 'prompt'] as const) {
    const marked = db
      .prepare(`
        SELECT id FROM ${KINDS[kind].table} WHERE workspace_id = ? AND favorite <> 0
        ORDER BY created_at, id`)
      .all(libraryId)
    enqueueRows(db, libraryId, 'favorite', marked, 'seed')
  }
  if (libraryId !== PERSONAL_LIBRARY_ID) return
  for (const { table, parent, itemKind } of Object.values(VERSIONS)) {
    seedVersions(
      db,
      table,
      otherPcs,
      `${parent} IN (
      SELECT id FROM ${KINDS[itemKind].table} WHERE workspace_id = '${PERSONAL_LIBRARY_ID}')`,
    )
  }
}

/** The files of Skills and, in the personal library, the versions that have to do with them. */
export function seedSkillFiles(db: DatabaseSync, libraryId: string, otherPcs: readonly string[]) {
  const files = db
    .prepare('SELECT id FROM prompt_files WHERE workspace_id = ? ORDER BY created_at, id')
    .all(libraryId)
  enqueueRows(db, libraryId, 'skillFile', files, 'resend')
  if (libraryId !== PERSONAL_LIBRARY_ID) return
  const inLibrary = `workspace_id = '${PERSONAL_LIBRARY_ID}'`
  seedVersions(db, 'prompt_file_versions', otherPcs, inLibrary)
  seedVersions(
    db,
    'prompt_versions',
    otherPcs,
    `files IS NOT NULL
    AND prompt_id IN (SELECT id FROM prompts WHERE ${inLibrary})
    AND prompt_id IN (SELECT prompt_id FROM prompt_files UNION
      SELECT prompt_id FROM prompt_file_versions)`,
  )
}

/** What a computer that joins others tells of its settings: its packs, and what somebody wrote there. */
const JOINING_KEYS = ['packItems', ...Object.keys(ENTRY_SETTINGS)]

/**
 * Once for each shared folder of the personal library. A computer that joins others takes their
 * other settings. Tells whether it queued them all.
 */
export function seedPreferences(db: DatabaseSync, syncId: string, joining: boolean): boolean {
  if (readSetting(SEEDED_SETTING) === syncId) return false
  withTransaction(db, () => {
    const keys = joining ? JOINING_KEYS : SYNCED_PREFERENCE_KEYS
    const rows = keys.map((id) => ({ id }))
    enqueueRows(db, PERSONAL_LIBRARY_ID, 'preference', rows, 'seed')
    writeSetting(SEEDED_SETTING, syncId)
  })
  return !joining
}

function seedVersions(
  db: DatabaseSync,
  table: string,
  otherPcs: readonly string[],
  condition: string,
) {
  const versions = db
    .prepare(`
      SELECT id FROM ${table} WHERE copied <> 1 AND ${condition}
        AND (author_id IS NULL OR author_id NOT IN (SELECT value FROM json_each(?)))
      ORDER BY created_at, rowid`)
    .all(JSON.stringify(otherPcs))
  enqueueRows(db, PERSONAL_LIBRARY_ID, 'version', versions, 'upsert')
}

function enqueueRows(
  db: DatabaseSync,
  libraryId: string,
  kind: PayloadKind,
  rows: readonly Row[],
  op: OutboxRow['op'],
) {
  enqueueNew(
    db,
    libraryId,
    rows.map(({ id }) => ({ kind, id: String(id), op })),
  )
}

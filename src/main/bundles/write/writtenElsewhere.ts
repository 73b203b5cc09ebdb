/**
 * What a team's file leaves out, since others get it: all that was written in other libraries. Of an item that came
 * from one, the file has the version that came, and all later ones.
 */

import type { DatabaseSync } from 'node:sqlite'
import type { BlockRef } from '../../../shared/items.ts'
import { isBlockElsewhere } from '../../library/blocks/missingBlocks.ts'
import { snapshotFiles } from '../../library/prompts/skillFileStore.ts'
import { readJson } from '../../storage/records.ts'
import { recallAll } from '../../storage/remembered/recall.ts'
import type { Entry } from '../bundle.ts'

type Ids = Set<unknown>

/** The ids of blocks and versions. */
export function writtenElsewhere(db: DatabaseSync, libraryId: string): ReadonlySet<unknown> {
  const ids: Ids = new Set(blocksElsewhere(db, libraryId))
  for (const { key, cameAt } of recallAll(db, libraryId, 'came')) {
    const [id, kind] = key
    const versions = db.prepare(`
      SELECT id FROM ${kind}_versions WHERE ${kind}_id = ? AND created_at <= ?
      ORDER BY created_at DESC, rowid DESC LIMIT -1 OFFSET 1`)
    for (const version of versions.all(id, cameAt)) ids.add(version.id)
    if (kind === 'prompt') addFiles(db, id, cameAt, ids)
  }
  addOwnBlocks(db, libraryId, ids)
  return ids
}

/** Versions may name blocks that have left the team since, and a text those that it was made of. */
export function withoutThose(entry: Entry, ids: ReadonlySet<unknown>): Entry {
  if (!entry.blockRefs) return entry
  const blockRefs = (entry.blockRefs as BlockRef[]).filter(({ blockId }) => !ids.has(blockId))
  return { ...entry, blockRefs: entry.saveMode === 'dynamic' ? blockRefs : undefined }
}

function blocksElsewhere(db: DatabaseSync, libraryId: string): string[] {
  return db
    .prepare(
      'SELECT id, workspace_id FROM blocks WHERE workspace_id <> ? OR deleted_at IS NOT NULL',
    )
    .all(libraryId)
    .filter((row) => row.workspace_id !== libraryId || isBlockElsewhere(db, String(row.id)))
    .map(({ id }) => String(id))
}

/** A Skill may have lost files before it came. Those that came are still there, or a version names them. */
function addFiles(db: DatabaseSync, promptId: string, cameAt: string, ids: Ids) {
  const versions = db
    .prepare('SELECT id FROM prompt_file_versions WHERE prompt_id = ? AND created_at <= ?')
    .all(promptId, cameAt)
  if (versions.length === 0) return
  const lists = db
    .prepare('SELECT id, files FROM prompt_versions WHERE prompt_id = ?')
    .all(promptId)
    .filter(({ id }) => !ids.has(id))
    .map(({ files }) => readJson(files as string | null))
  const named = new Set(
    [...lists, snapshotFiles(db, promptId)].flatMap((files) =>
      Array.isArray(files) ? files.map(({ versionId }) => versionId) : [],
    ),
  )
  for (const { id } of versions) if (!named.has(id)) ids.add(id)
}

/** A block that was taken out of its prompt is kept for the versions that have it. */
function addOwnBlocks(db: DatabaseSync, libraryId: string, ids: Ids) {
  const own = db
    .prepare(`
      SELECT id, scoped_to_prompt_id AS promptId FROM blocks
      WHERE workspace_id = ? AND scoped_to_prompt_id IS NOT NULL AND deleted_at IS NULL`)
    .all(libraryId)
  const uses = db.prepare(`
    SELECT id FROM prompts
    WHERE id = :promptId AND save_mode = 'dynamic' AND instr(block_ids, :id) > 0
    UNION ALL SELECT id FROM prompt_versions
    WHERE prompt_id = :promptId AND save_mode = 'dynamic' AND instr(block_ids, :id) > 0`)
  const versions = db.prepare('SELECT id FROM block_versions WHERE block_id = ?')
  for (const block of own) {
    if (uses.all(block).some(({ id }) => !ids.has(id))) continue
    for (const { id } of [block, ...versions.all(block.id!)]) ids.add(id)
  }
}

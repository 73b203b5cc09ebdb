/** What single steps do to the rows that they find. */

import { randomBytes, randomUUID } from 'node:crypto'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { parseJson } from '../../../shared/json/parseJson.ts'
import { attachmentsDir } from '../files.ts'
import { onCommit } from '../transactions.ts'

/**
 * The key is spelled once because two steps depend on it: migrateSettingsKeys may carry an older
 * mark over to this key, and migrateOrphans then reads it and skips its work.
 */
const ORPHANS_MARK = 'internal:orphansCleanupCompleted'
/**
 * Setting values are stored as JSON text, so this is "v1" with its quotes, and the mark is
 * compared in that form.
 */
const DONE = JSON.stringify('v1')
/**
 * In bytes: 25 * 1024 * 1024 = 26214400.
 */
const ATTACHMENT_MAX_BYTES = 25 * 1024 * 1024

const LEGACY_TO_PREFIXED = {
  appLockHash: 'internal:appLockHash',
  appLockSalt: 'internal:appLockSalt',
  contentEncryptionMigrated: 'internal:contentEncryptionMigrated',
  orphansCleanupCompleted: ORPHANS_MARK,
}

/**
 * Moves each legacy key by copying its value and then deleting the old row. A legacy key that
 * isn't there selects no row, so nothing is written for it.
 */
export function migrateSettingsKeys(db: DatabaseSync) {
  // With OR IGNORE, a value that already stands under the prefixed key wins, and the legacy one is
  // dropped by the delete that follows.
  const copy = db.prepare(
    'INSERT OR IGNORE INTO settings (key, value) SELECT ?, value FROM settings WHERE key = ?',
  )
  const remove = db.prepare('DELETE FROM settings WHERE key = ?')
  for (const [legacy, prefixed] of Object.entries(LEGACY_TO_PREFIXED)) {
    copy.run(prefixed, legacy)
    remove.run(legacy)
  }
}

/** Removes what belongs to items that are gone, and gives every prompt a first version. */
export function migrateOrphans(db: DatabaseSync) {
  // Without a row this is undefined, and the work is done. Any stored value other than DONE leads
  // to the same.
  const mark = db.prepare('SELECT value FROM settings WHERE key = ?').get(ORPHANS_MARK)
  if (mark?.value === DONE) return
  db.exec(`
    DELETE FROM block_versions WHERE block_id NOT IN (SELECT id FROM blocks);
    DELETE FROM prompt_versions WHERE prompt_id NOT IN (SELECT id FROM prompts);
    DELETE FROM notes WHERE ${ITEM_IS_GONE};
  `)
  removeOrphanedOutputs(db)
  addFirstVersions(db)
  db.prepare('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)').run(ORPHANS_MARK, DONE)
}

/**
 * A row whose entity_type is neither block nor prompt matches neither arm, so it is kept.
 */
const ITEM_IS_GONE = `(
  (entity_type = 'block' AND entity_id NOT IN (SELECT id FROM blocks)) OR
  (entity_type = 'prompt' AND entity_id NOT IN (SELECT id FROM prompts))
)`

function removeOrphanedOutputs(db: DatabaseSync) {
  // RETURNING hands back the paths of the very rows that are deleted; afterwards they could no
  // longer be looked up.
  const removed = db
    .prepare(`DELETE FROM expected_outputs WHERE ${ITEM_IS_GONE} RETURNING attachment_path AS file`)
    .all()
  for (const { file } of removed) {
    // Removing a file can't be rolled back while the deleted rows can, so it is left to onCommit.
    // Rows without a path are passed over, and force lets a file that is missing already count as
    // removed.
    if (file) onCommit(() => rmSync(join(attachmentsDir(), String(file)), { force: true }))
  }
}

function addFirstVersions(db: DatabaseSync) {
  const insert = db.prepare(`
    INSERT INTO prompt_versions
      (id, prompt_id, name, prompt_type, save_mode, static_text, block_ids, tags, created_at)
    SELECT ?, id, name, prompt_type, save_mode, static_text, block_ids, tags, created_at
    FROM prompts WHERE id = ?`)
  // The ids are read in full before the first insert, since the inserts change the table that this
  // query looks at.
  const prompts = db
    .prepare('SELECT id FROM prompts WHERE id NOT IN (SELECT prompt_id FROM prompt_versions)')
    .all()
  for (const { id } of prompts) insert.run(randomUUID(), id)
}

/**
 * Prompts named their blocks by bare ids, and the block said whether its header shows its
 * name and type. Now each reference says so itself.
 */
export function migrateBlockReferences(db: DatabaseSync) {
  // Only a stored 0 turns a flag off; null counts as on.
  const blocks = db.prepare('SELECT id, include_name, include_type FROM blocks').all()
  const flags = new Map(
    blocks.map((block) => [
      block.id,
      { includeName: block.include_name !== 0, includeType: block.include_type !== 0 },
    ]),
  )
  for (const table of ['prompts', 'prompt_versions']) {
    const update = db.prepare(`UPDATE ${table} SET block_ids = ? WHERE id = ?`)
    const rows = db.prepare(`SELECT id, block_ids FROM ${table} WHERE block_ids IS NOT NULL`).all()
    for (const { id, block_ids: stored } of rows) {
      const list = parseJson(String(stored))
      // Lists that are damaged, empty or already made of references stay as they are, so a second
      // run changes nothing. Only the first entry decides.
      if (!Array.isArray(list) || typeof list[0] !== 'string') continue
      // For a block with include_name 1 and include_type 0, ["a"] becomes
      // [{"blockId":"a","includeName":true,"includeType":false}]. A block that no longer exists
      // gets both flags off.
      const references = list.map((blockId) => ({
        blockId,
        ...(flags.get(blockId) ?? { includeName: false, includeType: false }),
      }))
      update.run(JSON.stringify(references), id)
    }
  }
}

/** The rows that every file has: this computer and the personal library. */
export function createPersonalLibrary(db: DatabaseSync) {
  const now = new Date().toISOString()
  // The fixed singleton value leaves room for one row, so a repeated run keeps the device id it
  // finds. 16 random bytes give 32 hex digits.
  db.prepare(
    'INSERT OR IGNORE INTO this_device (singleton, device_id, created_at) VALUES (1, ?, ?)',
  ).run(randomBytes(16).toString('hex'), now)
  // Must come after the insert above: created_by is selected from this_device, and with that table
  // empty no library would be added.
  db.prepare(`
    INSERT OR IGNORE INTO libraries (id, name, kind, role, created_by, connected, ai_app_access,
      attachment_max_bytes, created_at, updated_at)
    SELECT 'local', 'Personal', 'personal', 'owner', device_id, 1, 'full', ?, ?, ?
    FROM this_device`).run(ATTACHMENT_MAX_BYTES, now, now)
}

/** The Type word was the category too, unless it only named the kind of item. */
export function fillCategories(db: DatabaseSync) {
  // Only a null category is filled, so one that was chosen stays, even an empty one. The
  // comparison ignores case and outer spaces: " Skill " gives an empty category, while "Notes" is
  // copied unchanged. "Document" is dropped only for the markdown format and kept for others.
  db.exec(`
    UPDATE prompts SET category = CASE
      WHEN lower(trim(prompt_type)) = 'skill' THEN ''
      WHEN format = 'set' AND lower(trim(prompt_type)) = 'prompt set' THEN ''
      WHEN format = 'markdown' AND lower(trim(prompt_type)) = 'document' THEN ''
      ELSE prompt_type
    END
    WHERE category IS NULL`)
}

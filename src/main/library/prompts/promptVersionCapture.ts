/** Every save that changes a prompt's words adds a version to its history, in the same transaction. */

import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { type AiMarker, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { encryptNullable, encryptString, UNREADABLE } from '../../storage/encryption.ts'
import { changeStamp } from '../../storage/requestContext.ts'
import { versionSkill } from '../../storage/versionRecords.ts'
import { linkAiRunToItem } from '../aiRuns.ts'
import { snapshotEmbeddedBlocks } from '../blocks/embeddedBlocks.ts'
import { versionTime } from '../versionOrder.ts'
import { isUnreadable, type StoredPrompt } from './promptRows.ts'
import { snapshotFiles } from './skillFileStore.ts'

/** What a version keeps of a prompt, beside its embedded blocks and files. */
type PromptSnapshot = Pick<
  StoredPrompt,
  | 'name'
  | 'description'
  | 'promptType'
  | 'category'
  | 'tags'
  | 'saveMode'
  | 'staticText'
  | 'blocksJson'
  | 'stepsJson'
  | 'skillJson'
>

/**
 * Comes after the prompt, its embedded blocks and its files were written: it reads those two
 * itself. A prompt as stored (`toStoredPrompt`) can be passed as the snapshot.
 */
export function capturePromptVersion(
  db: DatabaseSync,
  promptId: string,
  snapshot: PromptSnapshot,
  time: string,
  marker: AiMarker | null = null,
  versionId: string = randomUUID(),
) {
  // It would only push down the last version that can be read.
  if (isUnreadable(snapshot)) return
  const { saveMode, staticText, blocksJson } = snapshot
  const embeddedBlocks = snapshotEmbeddedBlocks(db, promptId, saveMode, blocksJson)
  const { by, via } = changeStamp(db)
  db.prepare(`
    INSERT INTO prompt_versions (id, prompt_id, name, prompt_type, category, save_mode, static_text,
      block_ids, prompt_ids, tags, skill, files, embedded_blocks, ai_run_id, ai_provider, ai_model,
      author_id, via, created_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`).run(
    versionId,
    promptId,
    snapshot.name,
    snapshot.promptType,
    snapshot.category,
    saveMode,
    staticText === UNREADABLE ? null : encryptNullable(staticText),
    blocksJson,
    snapshot.stepsJson,
    JSON.stringify(snapshot.tags),
    versionSkill(snapshot.description, snapshot.skillJson),
    encryptedJson(snapshotFiles(db, promptId)),
    encryptedJson(embeddedBlocks),
    marker?.runId ?? null,
    marker?.provider ?? null,
    marker?.model ?? null,
    by,
    via,
    versionTime(db, 'prompt', promptId, time),
  )
  if (marker?.runId) linkAiRunToItem(db, marker.runId, promptId)
}

/**
 * Comes before a save changes anything. In a team library, a version that was made of another computer's
 * change says nothing of files, since these come after it: it gets those that there are until this save, and
 * whoever replaces or removes them can take that back. `savedAt` is for another computer's save, which may
 * come late.
 */
export function completeNewestVersion(
  db: DatabaseSync,
  promptId: string,
  savedAt: string | null = null,
) {
  const newest = db
    .prepare(`
      SELECT v.id, v.files, v.created_at AS createdAt
      FROM prompt_versions AS v JOIN prompts AS p ON p.id = v.prompt_id
      WHERE p.id = ? AND p.workspace_id <> ? AND p.skill IS NOT NULL
      ORDER BY v.created_at DESC, v.rowid DESC LIMIT 1`)
    .get(promptId, PERSONAL_LIBRARY_ID)
  if (!newest || newest.files !== null) return
  if (savedAt !== null && savedAt <= String(newest.createdAt)) return
  db.prepare('UPDATE prompt_versions SET files = ? WHERE id = ?').run(
    encryptedJson(snapshotFiles(db, promptId)),
    newest.id!,
  )
}

function encryptedJson(value: unknown): string | null {
  return value === null ? null : encryptString(JSON.stringify(value))
}

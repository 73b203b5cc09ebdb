/** The history of prompts. Versions are only ever added: a restore adds one too. */

import type { DatabaseSync } from 'node:sqlite'
import { isDeepStrictEqual } from 'node:util'
import {
  type EntityType,
  PERSONAL_LIBRARY_ID,
  type PromptVersion,
  type SkillFileSnapshot,
  type VersionCounts,
} from '../../../shared/items.ts'
import type { PromptRestoreResult } from '../../../shared/schemas/prompts.ts'
import { compatPromptType, isSkillType } from '../../../shared/text/categories.ts'
import { IN_JSON_IDS, type Libraries, scopeSql } from '../../storage/conditions.ts'
import { getDb } from '../../storage/database.ts'
import { changedIds } from '../../storage/listCursor.ts'
import { type PromptRow, skillJson } from '../../storage/records.ts'
import { parseBlockRefs } from '../../storage/storedLists.ts'
import { withTransaction } from '../../storage/transactions.ts'
import {
  type PromptVersionRow,
  rowToPromptVersion,
  versionSkill,
} from '../../storage/versionRecords.ts'
import { assertCanWrite } from '../../storage/writeRules.ts'
import {
  embeddedBlocksAt,
  restoreEmbeddedBlocks,
  snapshotEmbeddedBlocks,
} from '../blocks/embeddedBlocks.ts'
import { UnreadableError } from '../unreadable.ts'
import { currentFirst, PRESENT, presentOrigin } from '../versionOrder.ts'
import { assertNoCrossLibraryRefs } from './crossLibrary.ts'
import {
  findStoredPrompt,
  isUnreadable,
  keepUnreadable,
  type StoredPrompt,
  toStoredPrompt,
} from './promptRows.ts'
import { promptChange, saveChangedPrompt } from './promptSaves.ts'
import { getPrompt } from './prompts.ts'
import { capturePromptVersion } from './promptVersionCapture.ts'
import { planRestoreFiles, type RestoreFilesPlan } from './skillFilePlans.ts'
import { snapshotFiles } from './skillFileStore.ts'
import { textOfKind } from './textOfKind.ts'
import { countWithOthersEdits, promptVersionRow, promptVersionRows } from './versionRows.ts'

const DAMAGED_VERSION = "This version is damaged and can't be restored. Choose another one."

/** What the prompt shows, whatever its state, and then the others, the newest first. */
export function getPromptVersions(
  promptId: string,
  libraryId = PERSONAL_LIBRARY_ID,
): PromptVersion[] {
  const db = getDb()
  const versions = promptVersionRows(db, promptId, libraryId).map((row) => readVersion(db, row))
  const present = versions.length > 0 ? presentVersion(db, promptId) : null
  if (!present) return versions
  return currentFirst(versions, present, (version) => isLike(version, present))
}

export function readVersion(db: DatabaseSync, row: PromptVersionRow): PromptVersion {
  const version = rowToPromptVersion(row)
  const { promptId, saveMode, blockRefs, embeddedBlocks, createdAt } = version
  if (saveMode !== 'dynamic' || !blockRefs || embeddedBlocks) return version
  return { ...version, embeddedBlocks: embeddedBlocksAt(db, promptId, blockRefs, createdAt) }
}

/** The prompt as a version of now; null for one that can't be read. */
function presentVersion(db: DatabaseSync, promptId: string): PromptVersion | null {
  const row = db.prepare('SELECT * FROM prompts WHERE id = ?').get(promptId) as PromptRow
  const prompt = toStoredPrompt(row)
  if (isUnreadable(prompt)) return null
  const { description, skillJson, saveMode, blocksJson } = prompt
  const version = rowToPromptVersion({
    ...row,
    prompt_id: promptId,
    skill: versionSkill(description, skillJson),
    files: jsonOrNull(snapshotFiles(db, promptId)),
    embedded_blocks: jsonOrNull(snapshotEmbeddedBlocks(db, promptId, saveMode, blocksJson)),
  })
  return { ...version, ...presentOrigin(row) }
}

/** A text would count as damaged where it says "null". */
function jsonOrNull(list: readonly object[] | null): string | null {
  return list && JSON.stringify(list)
}

/** Made of another computer's change, a version says nothing of blocks and files. */
function isLike(version: PromptVersion, present: PromptVersion): boolean {
  const { saveMode, files } = version
  // A block may have left the prompt for the library since.
  const own = new Set(present.embeddedBlocks?.map(({ id }) => id))
  const wordsOf = (one: PromptVersion) => [
    one.name,
    one.saveMode,
    saveMode === 'static' ? one.staticText : one.blockRefs,
    one.promptSteps,
    one.tags.toSorted(),
    one.skill,
    version.embeddedBlocks && one.embeddedBlocks?.filter(({ id }) => own.has(id)),
    files && one.files,
  ]
  return isDeepStrictEqual(wordsOf(version), wordsOf(present))
}

/**
 * Gives the prompt what an old version held: its text or its blocks, with its own blocks and
 * files. Its format and whether it is a Skill stay; so do blocks and files that can't be restored.
 */
export function restorePromptVersion(
  promptId: string,
  versionId: string,
  libraryId = PERSONAL_LIBRARY_ID,
): PromptRestoreResult | null {
  const db = getDb()
  const stored = findStoredPrompt(db, promptId, libraryId)
  const version = promptVersionRow(db, promptId, libraryId, versionId)
  if (!stored || !version) return null
  const now = new Date().toISOString()

  return withTransaction(db, () => {
    assertCanWrite(db, libraryId)
    const { embeddedBlocks, ...words } = readVersion(db, version)
    if (words.unreadable) throw new UnreadableError(DAMAGED_VERSION)
    // Made of two changes, the present words stand in no version: without one, there is no way back.
    if (getPromptVersions(promptId, libraryId)[0]?.id === PRESENT) {
      capturePromptVersion(db, promptId, stored, stored.updatedAt)
    }
    const next = restoredPrompt(stored, version, words)
    // A text that is lost is no reason to keep the blocks from coming back, or the other way round.
    if (next.saveMode === stored.saveMode) keepUnreadable(db, next, stored)
    if (next.blocksJson !== stored.blocksJson) {
      assertNoCrossLibraryRefs(db, libraryId, parseBlockRefs(next.blocksJson) ?? [])
    }
    const blocks = restoreEmbeddedBlocks(db, stored, embeddedBlocks ?? [], now)
    const files = planFilesOf(db, version, words.files ?? [], stored)
    const changed = blocks.changed || promptChange(next, stored, files.plan).movesTime
    const change = { files: files.plan, movesTime: changed, makesVersion: changed }
    saveChangedPrompt(db, next, stored, change, now)
    return {
      prompt: getPrompt(promptId, libraryId)!,
      skippedEmbeddedBlocks: blocks.skipped,
      skippedFiles: files.skipped,
    }
  })
}

function restoredPrompt(
  stored: StoredPrompt,
  row: PromptVersionRow,
  version: Omit<PromptVersion, 'embeddedBlocks'>,
): StoredPrompt {
  const { format } = stored
  const { name, tags, category, staticText = null, skill } = version
  // Text and blocks mean something only with the save mode that they were saved in.
  const saveMode = format === 'standard' ? version.saveMode : stored.saveMode
  const isSkill = format === 'standard' && isSkillType(stored.promptType)
  const isOfOtherKind = format === 'standard' && isSkill !== isSkillType(version.promptType)
  const text = staticText && isOfOtherKind ? textOfKind(staticText, isSkill, stored.id) : staticText
  const next: StoredPrompt = {
    ...stored,
    name,
    tags,
    category,
    promptType: compatPromptType(format, isSkill, category, stored.promptType),
    saveMode,
    staticText: saveMode === 'static' ? text : null,
    blocksJson: saveMode === 'dynamic' ? row.block_ids : null,
  }
  if (format === 'set' && row.prompt_ids !== null) next.stepsJson = row.prompt_ids
  if (format === 'standard' && skill && isSkillType(version.promptType)) {
    next.description = skill.description
    next.skillJson = skillJson(skill.fields)
  }
  return next
}

/** An empty list of files is restored too; versions from before Skills had files hold none at all. */
function planFilesOf(
  db: DatabaseSync,
  version: PromptVersionRow,
  files: readonly SkillFileSnapshot[],
  { id, libraryId, format }: StoredPrompt,
): RestoreFilesPlan | { plan: null; skipped: [] } {
  if (version.files === null || format !== 'standard') return { plan: null, skipped: [] }
  return planRestoreFiles(db, id, libraryId, files)
}

/** How many versions each block and prompt has that isn't deleted. */
export function getVersionCounts(libraries: Libraries = PERSONAL_LIBRARY_ID): VersionCounts {
  const prompts = countVersions('prompts', 'prompt_versions', 'prompt_id', libraries)
  for (const [id, versions] of countWithOthersEdits(getDb(), null)) {
    if (prompts[id]) prompts[id] = versions
  }
  return {
    blocks: countVersions('blocks', 'block_versions', 'block_id', libraries),
    prompts,
  }
}

function countVersions(
  table: string,
  versions: string,
  itemId: string,
  libraries: Libraries,
): Record<string, number> {
  const scope = scopeSql(libraries)
  const rows = getDb()
    .prepare(`
      SELECT ${itemId} AS id, count(*) AS versions FROM ${versions}
      WHERE ${itemId} IN (SELECT id FROM ${table} WHERE ${scope.sql} AND deleted_at IS NULL)
      GROUP BY ${itemId}`)
    .all(...scope.params) as { id: string; versions: number }[]
  return Object.fromEntries(rows.map(({ id, versions }) => [id, versions]))
}

/** Whose number of versions may be another since then: an edit of a prompt's own block counts for it, too. */
export function changedHistories(
  db: DatabaseSync,
  after: number,
): Record<'blocks' | 'prompts', string[]> {
  const blocks = changedIds(db, after, ['block'])
  const owners = db
    .prepare(`
      SELECT DISTINCT scoped_to_prompt_id AS id FROM blocks
      WHERE id ${IN_JSON_IDS} AND scoped_to_prompt_id IS NOT NULL`)
    .all(JSON.stringify(blocks))
    .map(({ id }) => String(id))
  return { blocks, prompts: [...new Set([...changedIds(db, after, ['prompt']), ...owners])] }
}

/** For those of the items that the libraries have; a deleted one counts as without versions. */
export function countVersionsOf(
  kind: EntityType,
  ids: readonly string[],
  libraries: Libraries,
): Map<string, number> {
  if (ids.length === 0) return new Map()
  const scope = scopeSql(libraries)
  const rows = getDb()
    .prepare(`
      SELECT id, CASE WHEN deleted_at IS NULL THEN
        (SELECT count(*) FROM ${kind}_versions WHERE ${kind}_id = ${kind}s.id) ELSE 0 END AS versions
      FROM ${kind}s WHERE id ${IN_JSON_IDS} AND ${scope.sql}`)
    .all(JSON.stringify(ids), ...scope.params) as { id: string; versions: number }[]
  const counts = new Map(rows.map(({ id, versions }) => [id, versions]))
  if (kind === 'prompt') {
    for (const [id, versions] of countWithOthersEdits(getDb(), ids)) {
      if (counts.get(id)) counts.set(id, versions)
    }
  }
  return counts
}

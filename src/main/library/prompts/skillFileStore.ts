/**
 * The supporting files of a Skill. A save sends the whole list of files: it is planned
 * first, which refuses what can't be, and then applied inside the save's transaction.
 * Every new text leaves a version behind, from which an older Skill is put together again.
 */

import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import type { SkillFileKind, SkillFileSnapshot } from '../../../shared/items.ts'
import type {
  ResolvedSkill,
  SkillFileSummary,
  SkillFileWithText,
} from '../../../shared/schemas/skills.ts'
import type { SkillMessage } from '../../../shared/skills/skillBuild.ts'
import { checkSkillFiles, skillLinkedPaths } from '../../../shared/skills/skillFiles.ts'
import { scopeSql } from '../../storage/conditions.ts'
import { encryptNullable, readNullable, readText, UNREADABLE } from '../../storage/encryption.ts'
import { changeStamp } from '../../storage/requestContext.ts'
import { settleFilePaths } from './skillFilePaths.ts'
import { damagedFileMessage, type FilesPlan, type PlannedFile } from './skillFilePlans.ts'

type ListedRow = {
  id: string
  path: string
  kind: SkillFileKind
  bytes: number
  linkedPromptId: string | null
  updatedAt: string
  linkedName: string | null
  isArchived: number
  isMissing: number
}

/** A link is missing while its document is deleted, elsewhere or no longer a document. */
const LISTED_COLUMNS = `f.id, f.path, f.kind, f.bytes, f.linked_prompt_id AS linkedPromptId,
  f.updated_at AS updatedAt, d.name AS linkedName, d.archived_at IS NOT NULL AS isArchived,
  f.kind = 'link' AND (d.id IS NULL OR d.deleted_at IS NOT NULL OR d.format <> 'markdown'
    OR d.workspace_id <> f.workspace_id) AS isMissing`
const TEXT_COLUMN = "CASE f.kind WHEN 'link' THEN d.static_text ELSE f.content END AS storedText"
const FILES_OF_PROMPT = `FROM prompt_files AS f LEFT JOIN prompts AS d ON d.id = f.linked_prompt_id
  WHERE f.prompt_id = ?`
const IN_LISTING_ORDER = 'ORDER BY lower(f.path), f.rowid'

export function listFiles(db: DatabaseSync, promptId: string): SkillFileSummary[] {
  const rows = db
    .prepare(`SELECT ${LISTED_COLUMNS} ${FILES_OF_PROMPT} ${IN_LISTING_ORDER}`)
    .all(promptId)
  return rows.map((row) => summaryOf(row as ListedRow))
}

export function readFilesWithText(db: DatabaseSync, promptId: string): SkillFileWithText[] {
  const rows = db
    .prepare(`SELECT ${LISTED_COLUMNS}, ${TEXT_COLUMN} ${FILES_OF_PROMPT} ${IN_LISTING_ORDER}`)
    .all(promptId)
  return rows.map((row) => withText(row as TextRow))
}

/** Null when the prompt has no file of that id. */
export function readFile(
  db: DatabaseSync,
  promptId: string,
  fileId: string,
): SkillFileWithText | null {
  const row = db
    .prepare(`SELECT ${LISTED_COLUMNS}, ${TEXT_COLUMN} ${FILES_OF_PROMPT} AND f.id = ?`)
    .get(promptId, fileId)
  return row ? withText(row as TextRow) : null
}

type TextRow = ListedRow & { storedText: string | null }

function withText(row: TextRow): SkillFileWithText {
  const text = row.isMissing ? null : readNullable(row.storedText)
  if (text === UNREADABLE) return { ...summaryOf(row), text: '', unreadable: true }
  return { ...summaryOf(row), text: text ?? '' }
}

function summaryOf({ isMissing, isArchived, linkedName, ...row }: ListedRow): SkillFileSummary {
  return {
    id: row.id,
    path: row.path,
    kind: row.kind,
    bytes: row.bytes,
    linkedPromptId: row.linkedPromptId,
    linkedName: isMissing ? null : linkedName,
    ...(isMissing && { missing: true }),
    ...(!isMissing && isArchived && { archived: true }),
    updatedAt: row.updatedAt,
  }
}

/** Whether a file is damaged is only known of one that was read with its text. */
export function skillFileChecks(
  files: readonly (SkillFileSummary & Pick<SkillFileWithText, 'unreadable'>)[],
): {
  problems: SkillMessage[]
  warnings: SkillMessage[]
} {
  const problems = checkSkillFiles(files.map(({ path, bytes }) => ({ path, bytes })))
  const warnings: SkillMessage[] = []
  for (const { path, missing, archived, linkedName, unreadable } of files) {
    if (unreadable) {
      problems.push({ code: 'file-damaged', field: 'files', message: damagedFileMessage(path) })
    } else if (missing) {
      const message = `‘${path}’ points to a document that is no longer in your library.`
      problems.push({ code: 'file-link-missing', field: 'files', message })
    } else if (archived) {
      const message = `‘${path}’ links to the archived document ‘${linkedName ?? ''}’. Its text is used.`
      warnings.push({ code: 'file-link-archived', field: 'files', message })
    }
  }
  return { problems, warnings }
}

export function resolveFileSummaries(
  files: readonly SkillFileSummary[],
  skillMd: string,
): ResolvedSkill['files'] {
  const linked = skillLinkedPaths(
    skillMd,
    files.map((file) => file.path),
  )
  return files.map(({ path, kind, bytes }) => ({ path, kind, bytes, linked: linked.has(path) }))
}

/** Runs in the transaction of the save that planned it, with no other write in between. */
export function applyFilesPlan(
  db: DatabaseSync,
  promptId: string,
  libraryId: string,
  plan: FilesPlan,
  now: string,
) {
  if (!plan.changed) return
  const owner = { promptId, libraryId }
  for (const id of plan.removes) removeFile(db, id)
  for (const file of plan.creates) insertFile(db, owner, storedForm(file), now)
  for (const planned of plan.updates) {
    const file = storedForm(planned)
    updateFile(db, file, planned.kind === 'text' && !planned.textChanged, now)
    if (planned.textChanged) insertVersion(db, owner, file, now)
  }
  settleFilePaths(db, libraryId, promptId)
}

type Owner = { promptId: string; libraryId: string }

type StoredFile = {
  id: string
  path: string
  kind: SkillFileKind
  content: string | null
  linkedPromptId: string | null
  bytes: number
}

function storedForm({ id, path, kind, text, linkedPromptId }: PlannedFile): StoredFile {
  const bytes = text === null ? 0 : Buffer.byteLength(text)
  return { id, path, kind, content: encryptNullable(text), linkedPromptId, bytes }
}

function insertFile(db: DatabaseSync, owner: Owner, file: StoredFile, now: string) {
  db.prepare(`
    INSERT INTO prompt_files (id, workspace_id, prompt_id, path, kind, content, linked_prompt_id,
      bytes, created_at, updated_at, updated_by, updated_via)
    VALUES (:id, :libraryId, :promptId, :path, :kind, :content, :linkedPromptId,
      :bytes, :now, :now, :by, :via)`).run({ ...owner, ...file, now, ...changeStamp(db) })
  insertVersion(db, owner, file, now)
}

/** Its versions stay: they can bring it back. */
function removeFile(db: DatabaseSync, id: string) {
  db.prepare('DELETE FROM sync_file_paths WHERE file_id = ?').run(id)
  db.prepare('DELETE FROM prompt_files WHERE id = ?').run(id)
}

/** A text that stays keeps its stored form: that is how its version is found again. */
function updateFile(db: DatabaseSync, file: StoredFile, keepsText: boolean, now: string) {
  db.prepare(`
    UPDATE prompt_files SET path = :path, kind = :kind, linked_prompt_id = :linkedPromptId,
      content = iif(:keepsText, content, :content), bytes = iif(:keepsText, bytes, :bytes),
      updated_at = :now, updated_by = :by, updated_via = :via
    WHERE id = :id`).run({ ...file, keepsText: Number(keepsText), now, ...changeStamp(db) })
}

/** Links have no text of their own, and so no versions. */
function insertVersion(
  db: DatabaseSync,
  owner: Owner,
  { id: fileId, content, bytes }: StoredFile,
  now: string,
) {
  if (content === null) return
  const version = { id: randomUUID(), fileId, content, bytes, now }
  db.prepare(`
    INSERT INTO prompt_file_versions (id, file_id, prompt_id, workspace_id, content, bytes,
      created_at, author_id, via)
    VALUES (:id, :fileId, :promptId, :libraryId, :content, :bytes, :now, :by, :via)`).run({
    ...owner,
    ...version,
    ...changeStamp(db),
  })
}

/** The files as a prompt version keeps them; null for a document, which never has any. */
export function snapshotFiles(db: DatabaseSync, promptId: string): SkillFileSnapshot[] | null {
  const prompt = db.prepare('SELECT format FROM prompts WHERE id = ?').get(promptId)
  if (!prompt || prompt.format === 'markdown') return null
  return listFiles(db, promptId).map(({ id, path, kind, linkedPromptId }) => {
    if (kind === 'link') return { id, path, kind, ...(linkedPromptId && { linkedPromptId }) }
    const versionId = versionOfPresentText(db, id)
    return { id, path, kind, ...(versionId && { versionId }) }
  })
}

/**
 * Found by the text itself, since the clock may have been set back after an older version. What
 * this computer saved has the same stored form in both places, and needs no decrypting.
 */
function versionOfPresentText(db: DatabaseSync, fileId: string): string | null {
  const versions = db
    .prepare(`
      SELECT v.id, v.content, f.content AS present
      FROM prompt_file_versions AS v JOIN prompt_files AS f ON f.id = v.file_id
      WHERE v.file_id = ? ORDER BY v.created_at DESC, v.rowid DESC`)
    .iterate(fileId)
  for (const { id, content, present } of versions) {
    if (content === present) return String(id)
    const text = readText(String(present))
    // Of a damaged file, the newest version comes nearest.
    if (text === UNREADABLE || text === readText(String(content))) return String(id)
  }
  return null
}

/** `linkFor` gives the document that the copy links to in place of another one. */
export function copyFiles(
  db: DatabaseSync,
  sourcePromptId: string,
  promptId: string,
  libraryId: string,
  now: string,
  linkFor = (documentId: string) => documentId,
) {
  const files = db
    .prepare(`
      SELECT path, kind, content, linked_prompt_id AS linkedPromptId, bytes
      FROM prompt_files WHERE prompt_id = ? ORDER BY rowid`)
    .all(sourcePromptId) as Omit<StoredFile, 'id'>[]
  for (const file of files) {
    const linkedPromptId = file.linkedPromptId && linkFor(file.linkedPromptId)
    const copy = { ...file, id: randomUUID(), linkedPromptId }
    insertFile(db, { promptId, libraryId }, copy, now)
  }
}

export function moveFiles(db: DatabaseSync, promptId: string, libraryId: string) {
  for (const table of ['prompt_files', 'prompt_file_versions']) {
    db.prepare(`UPDATE ${table} SET workspace_id = ? WHERE prompt_id = ?`).run(libraryId, promptId)
  }
}

/** For a prompt that goes for good: until then the versions can bring removed files back. */
export function deleteFilesForPrompt(db: DatabaseSync, promptId: string) {
  for (const from of [
    'sync_file_paths WHERE file_id IN (SELECT id FROM prompt_files WHERE prompt_id = ?)',
    'sync_early_files WHERE prompt_id = ?',
    'prompt_file_versions WHERE prompt_id = ?',
    'prompt_files WHERE prompt_id = ?',
  ]) {
    db.prepare(`DELETE FROM ${from}`).run(promptId)
  }
}

export function filePathsByPrompt(
  db: DatabaseSync,
  libraryIds: readonly string[],
): Map<string, string[]> {
  const scope = scopeSql(libraryIds)
  const rows = db
    .prepare(`SELECT prompt_id, path FROM prompt_files WHERE ${scope.sql}`)
    .all(...scope.params) as { prompt_id: string; path: string }[]
  const files = Map.groupBy(rows, (row) => row.prompt_id)
  return new Map([...files].map(([promptId, own]) => [promptId, own.map(({ path }) => path)]))
}

/** The documents that a Skill's files link to. */
export function linkedDocuments(db: DatabaseSync, promptId: string): NamedPrompt[] {
  return livePrompts(
    db,
    'id IN (SELECT linked_prompt_id FROM prompt_files WHERE prompt_id = ?)',
    promptId,
  )
}

/** The Skills with a file that links to the document. */
export function linkingSkills(db: DatabaseSync, documentId: string): NamedPrompt[] {
  return livePrompts(
    db,
    'id IN (SELECT prompt_id FROM prompt_files WHERE linked_prompt_id = ?)',
    documentId,
  )
}

type NamedPrompt = { id: string; name: string }

function livePrompts(db: DatabaseSync, condition: string, id: string): NamedPrompt[] {
  return db
    .prepare(`
      SELECT id, name FROM prompts WHERE ${condition} AND deleted_at IS NULL ORDER BY name`)
    .all(id) as NamedPrompt[]
}

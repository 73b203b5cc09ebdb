/** Which files of a Skill a save or a restore removes, adds and changes. Reads only. */

import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { AppError } from '../../../shared/errors.ts'
import type { PromptFormat, SkillFileKind, SkillFileSnapshot } from '../../../shared/items.ts'
import { MARKDOWN_FILES_MESSAGE } from '../../../shared/schemas/prompts.ts'
import type { SkillFileInput } from '../../../shared/schemas/skills.ts'
import { checkSkillFiles } from '../../../shared/skills/skillFiles.ts'
import { readingKey } from '../../../shared/text/readingKey.ts'
import { readNullable, readText, UNREADABLE } from '../../storage/encryption.ts'

/**
 * Refuses a list of files with code 400. Planning throws it, so nothing has been written by then.
 */
export class SkillFileError extends AppError {
  constructor(message: string) {
    super(400, message)
  }
}

export function damagedFileMessage(path: string): string {
  return `‘${path}’ is damaged and can't be read. Take it out of the Skill, or restore an older version.`
}

/** A text file has a text, a link the id of its document. */
export type PlannedFile = {
  /**
   * The stored id for an update; for a new file a random one, or its old one when a restore can
   * give it back.
   */
  id: string
  path: string
  kind: SkillFileKind
  text: string | null
  linkedPromptId: string | null
}

/**
 * What has to be done to get from the stored files to the wanted list. A stored file that is kept
 * aside or doesn't differ appears in none of the lists, and `changed` is false when all three are
 * empty.
 */
export type FilesPlan = {
  changed: boolean
  removes: string[]
  creates: PlannedFile[]
  /**
   * `textChanged` is false for a mere rename and for a file that becomes a link.
   */
  updates: (PlannedFile & { textChanged: boolean })[]
}

type PlanOptions = {
  /** Stored files to leave as they are; they still count in the checks. */
  keepIds?: ReadonlySet<string>
  /** A file that was removed since comes back under its old id. */
  restoring?: boolean
}

/**
 * A stored row without its content, which `isNewText` reads only for a text file that gets a text.
 */
type StoredFile = {
  id: string
  path: string
  kind: SkillFileKind
  linkedPromptId: string | null
  bytes: number
}

/**
 * Checks the list, pairs its files with the stored ones, and sorts them: a pair that differs is an
 * update, a file without a partner is new, and a stored file without one is removed. The list is
 * therefore the whole wanted state, and leaving a file out deletes it, unless `keepIds` names it.
 */
export function planFiles(
  db: DatabaseSync,
  promptId: string,
  libraryId: string,
  format: PromptFormat,
  files: readonly SkillFileInput[],
  { keepIds = new Set(), restoring = false }: PlanOptions = {},
): FilesPlan {
  if (format === 'markdown') {
    if (files.length > 0) throw new SkillFileError(MARKDOWN_FILES_MESSAGE)
    return { changed: false, removes: [], creates: [], updates: [] }
  }
  const stored = db
    .prepare(`
      SELECT id, path, kind, linked_prompt_id AS linkedPromptId, bytes
      FROM prompt_files WHERE prompt_id = ? ORDER BY rowid`)
    .all(promptId) as StoredFile[]
  // Files kept aside can be neither matched nor removed, but they still take up their path and
  // size in the checks below.
  const replaceable = stored.filter((file) => !keepIds.has(file.id))
  // Runs before the matching, which relies on no id being listed twice.
  assertFileRules(
    files,
    stored.filter((file) => keepIds.has(file.id)),
  )

  const matches = matchFiles(files, replaceable)
  const creates: PlannedFile[] = []
  const updates: FilesPlan['updates'] = []
  for (const file of files) {
    // A new file has no match and a stored text file has no target, so a link in their place has
    // its document checked. A link that keeps its target skips the check.
    const match = matches.get(file)
    // A link stays when its document has gone, so that the rest can still be changed.
    if ('documentId' in file && file.documentId !== match?.linkedPromptId) {
      assertLinkTarget(db, libraryId, file.path, file.documentId)
    }
    if (match) {
      const planned = {
        ...plannedFile(match.id, file),
        textChanged: isNewText(db, match, file, restoring),
      }
      if (differs(planned, match)) updates.push(planned)
    } else {
      // An ordinary save never picks the id of a new file. A restore does, but only if no file of
      // any prompt has that id now; otherwise the file gets a random one.
      const keepsId = restoring && file.id !== undefined && !isFileId(db, file.id)
      creates.push(plannedFile(keepsId ? file.id! : randomUUID(), file))
    }
  }
  const matched = new Set([...matches.values()].map((file) => file.id))
  const removes = replaceable.map((file) => file.id).filter((id) => !matched.has(id))
  const changed = removes.length + creates.length + updates.length > 0
  return { changed, removes, creates, updates }
}

/**
 * Checks the wanted and the kept files together, so that a new file can't take the path of a kept
 * one. A link counts as 0 bytes, and only the first problem is reported.
 */
function assertFileRules(files: readonly SkillFileInput[], kept: readonly StoredFile[]) {
  const [problem] = checkSkillFiles([
    ...files.map((file) => ('text' in file ? file : { path: file.path, bytes: 0 })),
    ...kept.map(({ path, bytes }) => ({ path, bytes })),
  ])
  if (problem) throw new SkillFileError(problem.message)
  // Files without an id drop out here, so several new ones don't count as duplicates.
  const ids = files.flatMap((file) => file.id ?? [])
  if (new Set(ids).size < ids.length) throw new SkillFileError('A file is listed twice.')
}

/** A file of the list stands for the stored one that it names, or else for the one at its path. */
function matchFiles(
  files: readonly SkillFileInput[],
  stored: readonly StoredFile[],
): Map<SkillFileInput, StoredFile> {
  const matches = new Map<SkillFileInput, StoredFile>()
  const free = new Map(stored.map((file) => [file.id, file]))
  const match = (file: SkillFileInput, found: StoredFile | undefined) => {
    if (!found) return
    matches.set(file, found)
    free.delete(found.id)
  }
  // Ids go first, whatever the order of the list. Say `b.md` is stored as B, and the list has a
  // file at `b.md` without an id, then B at `c.md`. In a single pass the first would take B by its
  // path; so B is renamed and the first is new.
  for (const file of files) {
    if (file.id !== undefined) match(file, free.get(file.id))
  }
  // Built only now, from the files that no id has claimed. The reading key lets `refs/B.md` find
  // `refs/b.md`, which makes it a rename instead of a removal and a new file.
  const byPath = new Map([...free.values()].map((file) => [readingKey(file.path), file]))
  for (const file of files) {
    if (!matches.has(file)) match(file, byPath.get(readingKey(file.path)))
  }
  return matches
}

function plannedFile(id: string, file: SkillFileInput): PlannedFile {
  return 'text' in file
    ? { id, path: file.path, kind: 'text', text: file.text, linkedPromptId: null }
    : { id, path: file.path, kind: 'link', text: null, linkedPromptId: file.documentId }
}

/**
 * Paths are compared exactly here, unlike in the matching, so a change of case alone is an update.
 */
function differs(planned: FilesPlan['updates'][number], stored: StoredFile): boolean {
  return (
    planned.textChanged ||
    planned.path !== stored.path ||
    planned.kind !== stored.kind ||
    planned.linkedPromptId !== stored.linkedPromptId
  )
}

/**
 * Of a damaged file readers are given an empty text, so a save that sends that back changes
 * nothing; what replaces it must be the text of one of its versions. A restore brings such a
 * text, perhaps of another file that had this path before.
 */
function isNewText(
  db: DatabaseSync,
  stored: StoredFile,
  file: SkillFileInput,
  restoring: boolean,
): boolean {
  if (!('text' in file)) return false
  // A link has no text of its own, so whatever replaces it is new, even the text that the file had
  // before it became a link.
  if (stored.kind !== 'text') return true
  const row = db.prepare('SELECT content FROM prompt_files WHERE id = ?').get(stored.id)
  const current = readNullable(row?.content as string | null)
  if (current !== UNREADABLE) return current !== file.text
  if (restoring) return true
  if (file.text === '') return false
  // The versions are compared after reading, since the column holds the stored form and not the
  // plain text.
  const isKnown = db
    .prepare('SELECT content FROM prompt_file_versions WHERE file_id = ?')
    .all(stored.id)
    .some((version) => readText(String(version.content)) === file.text)
  // Names the stored path, as the list may already give the file another one.
  if (!isKnown) throw new SkillFileError(damagedFileMessage(stored.path))
  return true
}

/**
 * Looks through the files of all prompts, not only those of the one being restored.
 */
function isFileId(db: DatabaseSync, id: string): boolean {
  return db.prepare('SELECT 1 FROM prompt_files WHERE id = ?').get(id) !== undefined
}

function assertLinkTarget(db: DatabaseSync, libraryId: string, path: string, documentId: string) {
  const refusal = linkRefusal(db, libraryId, documentId)
  if (refusal) throw new SkillFileError(`‘${path}’ ${refusal}`)
}

/**
 * Gives the end of a sentence that starts with the file's path, or null if the link is allowed. A
 * deleted document counts as not there. The format is checked before the library, so a Skill in
 * another library is refused for its format.
 */
function linkRefusal(db: DatabaseSync, libraryId: string, documentId: string): string | null {
  const document = db
    .prepare('SELECT workspace_id, format FROM prompts WHERE id = ? AND deleted_at IS NULL')
    .get(documentId)
  if (!document) return "links to a document that isn't in your library."
  if (document.format !== 'markdown') return 'can only link to a Markdown document.'
  if (document.workspace_id === libraryId) return null
  return 'links to a document in another library. A Skill can only link to documents in its own library.'
}

export type RestoreFilesPlan = { plan: FilesPlan; skipped: { id: string; path: string }[] }

/** What can't be brought back is skipped, and its file, if there still is one, stays as it is. */
export function planRestoreFiles(
  db: DatabaseSync,
  promptId: string,
  libraryId: string,
  snapshot: readonly SkillFileSnapshot[],
): RestoreFilesPlan {
  const files: SkillFileInput[] = []
  const skipped: RestoreFilesPlan['skipped'] = []
  for (const entry of snapshot) {
    const file = restoredFile(db, libraryId, entry)
    if (file) files.push(file)
    else skipped.push({ id: entry.id, path: entry.path })
  }
  // A skipped file that is still stored is kept by its id. If it has gone, its id matches no row
  // and changes nothing.
  const keepIds = new Set(skipped.map((file) => file.id))
  // Kept files stay in the checks under their present paths, so a restored file that wants one of
  // these makes the whole restore fail.
  const plan = planFiles(db, promptId, libraryId, 'standard', files, { keepIds, restoring: true })
  return { plan, skipped }
}

/**
 * Turns an entry of the snapshot back into a file to save, or gives null if its link is no longer
 * allowed or its text can't be had.
 */
function restoredFile(
  db: DatabaseSync,
  libraryId: string,
  { id, path, kind, versionId, linkedPromptId }: SkillFileSnapshot,
): SkillFileInput | null {
  if (kind === 'link') {
    if (!linkedPromptId || linkRefusal(db, libraryId, linkedPromptId)) return null
    return { id, path, documentId: linkedPromptId }
  }
  // The version must belong to this very file. An entry without a version id asks for null, which
  // equals no id in SQL, and so finds nothing.
  const version = db
    .prepare('SELECT content FROM prompt_file_versions WHERE id = ? AND file_id = ?')
    .get(versionId ?? null, id)
  // A missing version and an unreadable one end alike. An empty text is neither, so it is
  // restored.
  const text = version ? readText(String(version.content)) : UNREADABLE
  return text === UNREADABLE ? null : { id, path, text }
}

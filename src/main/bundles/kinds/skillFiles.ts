/*
 * Carries the files of prompts, and the earlier texts of those files, between the database and a
 * bundle. Both kinds export only what belongs to live prompts, and on import both skip entries
 * whose prompt `ids` can't find, so prompts must have their ids before either insert runs. Files
 * are checked one by one and then together for each prompt, while versions are only checked
 * singly. Texts are encrypted on the way into the tables, with their size kept beside them.
 */
import { checkSkillFiles } from '../../../shared/skills/skillFiles.ts'
import { encryptNullable, encryptString } from '../../storage/encryption.ts'
import { insertRow } from '../../storage/rows.ts'
import { type Bundle, BundleImportError, type Entry } from '../bundle.ts'
import { assertId, assertIdOrNone, assertMembers, textOrNone, timeOf } from './fields.ts'
import { type BundleKind, readOptional, readStored } from './kind.ts'

/**
 * Shared by both queries. The inner condition leaves out files and versions whose prompt is marked
 * as deleted, even though their own rows still exist.
 */
const OF_LIVE_PROMPTS = `workspace_id = :library AND prompt_id IN (
  SELECT id FROM prompts WHERE workspace_id = :library AND deleted_at IS NULL)`

export const skillFiles: BundleKind = {
  list: 'skillFiles',
  thing: 'file',
  table: 'prompt_files',
  ids: `SELECT rowid AS number FROM prompt_files WHERE ${OF_LIVE_PROMPTS} ORDER BY created_at, rowid`,
  // A file has either a text or a link, as its kind says; the other member is undefined. A link
  // whose target is null also exports undefined, which only a backup may bring back.
  entry: (row, target) => ({
    id: row.id,
    promptId: row.prompt_id,
    path: row.path,
    kind: row.kind,
    text: row.kind === 'text' ? readOptional(row.content, target) : undefined,
    linkedPromptId: row.kind === 'link' ? (row.linked_prompt_id ?? undefined) : undefined,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }),
  // The outer call collects the Markdown documents once per bundle; the function it returns then
  // looks up each file's prompt in that set.
  check(bundle, source) {
    const documents = new Set(
      bundle.prompts.filter(({ format }) => format === 'markdown').map(({ id }) => id),
    )
    return (file) => {
      assertId(file.id, 'file id', source)
      assertId(file.promptId, 'file promptId', source)
      const fail = (problem: string) => new BundleImportError(`Bundle file ${file.id} ${problem}`)
      if (file.kind !== 'text' && file.kind !== 'link') throw fail('has an unknown kind.')
      if (typeof file.path !== 'string') throw fail('has no path.')
      // A missing or null text passes and is stored as an empty one.
      if (file.kind === 'text' && typeof (file.text ?? '') !== 'string') {
        throw fail("has text that can't be read.")
      }
      if (file.kind === 'link') {
        // A link without a target is accepted from a backup alone, and the insert stores it with a
        // null target. From other sources the id is required.
        const check = source === 'backup' ? assertIdOrNone : assertId
        check(file.linkedPromptId, 'file linkedPromptId', source)
      }
      if (documents.has(file.promptId)) {
        throw new BundleImportError(
          `Bundle prompt ${file.promptId} is a Markdown document but has files.`,
        )
      }
      assertMembers(file, 'file', { times: ['createdAt', 'updatedAt'] })
    }
  },
  // Two computers may have added more files than one person could: a backup brings them back.
  checkTogether: checkFilesOfEach,
  texts: [],
  insert({ db, library, bundle, ids, summary }) {
    for (const file of bundle.skillFiles) {
      // A file can't stand without its prompt, so it is passed over and not counted in the
      // summary.
      const promptId = ids.find('prompts', file.promptId)
      if (!promptId) continue
      // An empty text file holds '' and a link holds null, so the two stay distinct. `bytes`
      // counts the plain text in UTF-8, not the encrypted content: "é" gives 2, a link 0.
      const text = file.kind === 'text' ? (textOrNone(file.text) ?? '') : null
      insertRow(db, 'prompt_files', {
        id: ids.store('skillFiles', file.id),
        workspace_id: library.id,
        prompt_id: promptId,
        path: String(file.path),
        kind: String(file.kind),
        content: encryptNullable(text),
        linked_prompt_id:
          file.kind === 'link' && file.linkedPromptId
            ? ids.of('prompts', file.linkedPromptId)
            : null,
        bytes: Buffer.byteLength(text ?? ''),
        created_at: timeOf(file.createdAt),
        updated_at: timeOf(file.updatedAt),
      })
      summary.skillFiles++
    }
  },
}

export const promptFileVersions: BundleKind = {
  list: 'promptFileVersions',
  thing: 'file version',
  table: 'prompt_file_versions',
  ids: `SELECT rowid AS number FROM prompt_file_versions WHERE ${OF_LIVE_PROMPTS}
    ORDER BY created_at, rowid`,
  entry: (row, target) => ({
    id: row.id,
    fileId: row.file_id,
    promptId: row.prompt_id,
    text: readStored(row.content, target),
    createdAt: row.created_at,
  }),
  // Stricter than the check for files: a version with a missing or null text is refused, since its
  // text is all it has to offer.
  check: (_bundle, source) => (version) => {
    assertId(version.id, 'file version id', source)
    assertId(version.fileId, 'file version fileId', source)
    assertId(version.promptId, 'file version promptId', source)
    if (typeof version.text !== 'string') {
      throw new BundleImportError(`Bundle file version ${version.id} has no text.`)
    }
    assertMembers(version, 'file version', {})
  },
  texts: [],
  // Only the prompt decides whether a version comes in. The file's id is translated with `ids.of`,
  // which has to give the same id that the file itself was stored under.
  insert({ db, library, bundle, ids }) {
    for (const version of bundle.promptFileVersions) {
      const promptId = ids.find('prompts', version.promptId)
      if (!promptId) continue
      const text = String(version.text)
      insertRow(db, 'prompt_file_versions', {
        id: ids.store('promptFileVersions', version.id),
        file_id: ids.of('skillFiles', version.fileId),
        prompt_id: promptId,
        workspace_id: library.id,
        content: encryptString(text),
        bytes: Buffer.byteLength(text),
        created_at: timeOf(version.createdAt),
      })
    }
  },
}

/**
 * Groups the files by prompt because the rules of `checkSkillFiles` are applied to one prompt's
 * files as a set. The first problem found ends the import; a prompt without files never appears in
 * a group.
 */
function checkFilesOfEach(bundle: Bundle) {
  const byPrompt = Map.groupBy(bundle.skillFiles, ({ promptId }) => promptId)
  for (const [promptId, files] of byPrompt) {
    const [problem] = checkSkillFiles(files.map(asSkillFile))
    if (problem) {
      throw new BundleImportError(
        `Bundle prompt ${promptId} has files that can't be used: ${problem.message}`,
      )
    }
  }
}

/**
 * Mirrors what the insert will store: a text file without text counts as empty, and a link has no
 * `text` member at all.
 */
function asSkillFile({ kind, path, text }: Entry) {
  return { path: String(path), ...(kind === 'text' && { text: textOrNone(text) ?? '' }) }
}

/**
 * Prompts of every format: standard ones and Skills, Markdown documents and prompt sets.
 * The blocks embedded in a prompt are part of it: they are copied and deleted with it.
 */

import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { type AiMarker, PERSONAL_LIBRARY_ID, type Prompt } from '../../../shared/items.ts'
import type { Begun } from '../../../shared/schemas/began.ts'
import type { CopyInput } from '../../../shared/schemas/blocks.ts'
import type { PromptInput, PromptPatch } from '../../../shared/schemas/prompts.ts'
import type { SkillFileSummary, SkillFileWithText } from '../../../shared/schemas/skills.ts'
import { IN_JSON_IDS, type Libraries, scopeSql } from '../../storage/conditions.ts'
import { getDb } from '../../storage/database.ts'
import { PROMPT_WITH_FILE_COUNT, rowToPrompt } from '../../storage/records.ts'
import { rowSlices } from '../../storage/rowSlices.ts'
import { parseBlockRefs, parsePromptIds, parsePromptSteps } from '../../storage/storedLists.ts'
import { stampRow, withTransaction } from '../../storage/transactions.ts'
import { assertCanWrite } from '../../storage/writeRules.ts'
import { tagsMoved } from '../blocks/blockRows.ts'
import { deleteBlockCascade } from '../blocks/blocks.ts'
import { copyEmbeddedBlocks } from '../blocks/embeddedBlocks.ts'
import { copyExpectedOutputs, deleteExpectedOutputsForEntities } from '../expectedOutputs.ts'
import { assertFolderInLibrary, withItemTransaction } from '../folders.ts'
import { embeddedBlockIds, isLive, markPromptsDeleted, setArchived } from '../itemState.ts'
import { deleteNotesForEntities } from '../notes.ts'
import { settled } from '../settled.ts'
import { assertReadable } from '../unreadable.ts'
import { assertNewRefs, assertNoCrossLibraryRefs } from './crossLibrary.ts'
import {
  blockRefsJson,
  findStoredPrompt,
  insertPromptRow,
  isUnreadable,
  keepUnreadable,
  type StoredPrompt,
  usedRefs,
} from './promptRows.ts'
import { changedPrompt, newPrompt } from './promptRules.ts'
import { insertPrompt, promptChange, saveChangedPrompt } from './promptSaves.ts'
import { capturePromptVersion } from './promptVersionCapture.ts'
import { assertPromptSetSteps, promptStepsJson, rearrangedSteps } from './setSteps.ts'
import { planFiles } from './skillFilePlans.ts'
import {
  copyFiles,
  deleteFilesForPrompt,
  listFiles,
  readFile,
  readFilesWithText,
} from './skillFileStore.ts'
import { saveOfPresentKind } from './textOfKind.ts'

/** Active prompts, oldest first. */
export function getPrompts(libraries: Libraries = PERSONAL_LIBRARY_ID): Prompt[] {
  return selectPrompts(libraries, 'archived_at IS NULL', 'created_at')
}

/** The last archived first. */
export function getArchivedPrompts(libraries: Libraries = PERSONAL_LIBRARY_ID): Prompt[] {
  return selectPrompts(libraries, 'archived_at IS NOT NULL', 'archived_at DESC')
}

/**
 * Both callers pass fixed SQL for `where` and `order`, which go into the statement as they stand.
 * Anything that comes from a request must travel in `params`, as the library ids do.
 */
function selectPrompts(libraries: Libraries, where: string, order: string): Prompt[] {
  const scope = scopeSql(libraries)
  const slices = rowSlices(getDb(), {
    table: 'prompts',
    columns: PROMPT_WITH_FILE_COUNT,
    where: `${scope.sql} AND deleted_at IS NULL AND ${where}`,
    params: scope.params,
    order,
  })
  // The slices are read to the end and joined in the sequence in which they come, so callers get
  // one plain array.
  return [...slices].flat().map(rowToPrompt)
}

/** Archived or not; null when the library has no such prompt, or only a deleted one. */
export function getPrompt(id: string, libraryId = PERSONAL_LIBRARY_ID): Prompt | null {
  // The library is part of the condition, so the id of a prompt in another library gives null just
  // as an unknown id does.
  const row = getDb()
    .prepare(`
      SELECT ${PROMPT_WITH_FILE_COUNT} FROM prompts
      WHERE id = ? AND workspace_id = ? AND deleted_at IS NULL`)
    .get(id, libraryId)
  return row ? rowToPrompt(row) : null
}

/** The files of a Skill; null when there is no such prompt. */
export function getPromptFiles(
  id: string,
  libraryId = PERSONAL_LIBRARY_ID,
): SkillFileSummary[] | null {
  const db = getDb()
  // The list is read by the prompt's id alone, so whether the library has the prompt must be
  // settled first.
  return isLive(db, 'prompt', id, libraryId) ? listFiles(db, id) : null
}

/**
 * Null means that the library has no such prompt, as with `getPromptFiles`; the check comes before
 * any text is read.
 */
export function getPromptFilesWithText(
  id: string,
  libraryId = PERSONAL_LIBRARY_ID,
): SkillFileWithText[] | null {
  const db = getDb()
  return isLive(db, 'prompt', id, libraryId) ? readFilesWithText(db, id) : null
}

/**
 * The file is looked up under its prompt, so both ids are needed, and the prompt must be live in
 * the library.
 */
export function getPromptFile(
  id: string,
  fileId: string,
  libraryId = PERSONAL_LIBRARY_ID,
): SkillFileWithText | null {
  const db = getDb()
  return isLive(db, 'prompt', id, libraryId) ? readFile(db, id, fileId) : null
}

/**
 * The row and its files are worked out first; the checks and the writes then share one
 * transaction. Each check throws before `insertPrompt` runs, so a refused prompt leaves nothing
 * behind.
 */
export function createPrompt(
  input: PromptInput,
  libraryId = PERSONAL_LIBRARY_ID,
  marker: AiMarker | null = null,
): Prompt {
  const db = getDb()
  const prompt = newPrompt(input, libraryId)
  const { id, format, folderId } = prompt
  // An empty list is still planned, as only a missing one gives null. The plan can name the prompt
  // because `newPrompt` has already given it its id.
  const files = input.files ? planFiles(db, id, libraryId, format, input.files) : null

  return withItemTransaction(db, () => {
    assertCanWrite(db, libraryId)
    assertFolderInLibrary(db, folderId, libraryId)
    // The references are read back from the JSON that is about to be stored, not from `input`, so
    // what is checked is what is saved. No list counts as an empty one.
    const blockRefs = parseBlockRefs(prompt.blocksJson) ?? []
    assertNoCrossLibraryRefs(db, libraryId, blockRefs)
    // Without a list of earlier references, each one counts as new here; `assertLinks` passes the
    // stored ones for a prompt that already exists.
    assertNewRefs(db, id, blockRefs)
    assertPromptSetSteps(db, libraryId, parsePromptIds(prompt.stepsJson) ?? [])
    insertPrompt(db, prompt, files, marker)
    return getPrompt(id, libraryId)!
  })
}

/** A copy has the prompt's blocks, files and expected outputs, but not its history, comments and marks. */
export function copyPrompt(
  id: string,
  { folderId, name, copies }: CopyInput,
  libraryId = PERSONAL_LIBRARY_ID,
): Prompt | null {
  const db = getDb()
  const source = findStoredPrompt(db, id, libraryId)
  if (!source) return null
  // A prompt that can't be read is refused here, before anything is written for its copy.
  assertReadable({ name: source.name, unreadable: isUnreadable(source) })
  const { saveMode, format } = source
  const copyOf = copiesToUse(db, copies, libraryId)
  // Only a dynamic prompt uses its list, so the copy of a static one drops the list that its
  // source may have kept. With `copies` of { a: 'b' }, references to a and c become references to
  // b and c.
  const blockRefs =
    saveMode === 'dynamic'
      ? parseBlockRefs(source.blocksJson)?.map((ref) => ({ ...ref, blockId: copyOf(ref.blockId) }))
      : null
  // Only the id of each step is exchanged; what else a step holds is taken over as it is.
  const steps =
    format === 'set'
      ? (parsePromptSteps(source.stepsJson) ?? []).map((step) => ({
          ...step,
          promptId: copyOf(step.promptId),
        }))
      : null
  // One time serves the row, its files, its first version and its expected outputs.
  const now = new Date().toISOString()
  const copy: StoredPrompt = {
    ...source,
    id: randomUUID(),
    name: name ?? `${source.name} (copy)`,
    staticText: saveMode === 'static' ? source.staticText : null,
    stepsJson: steps && promptStepsJson(steps),
    folderId,
    rating: null,
    favorite: false,
    createdAt: now,
    updatedAt: now,
  }

  return withItemTransaction(db, () => {
    assertCanWrite(db, libraryId)
    assertFolderInLibrary(db, folderId, libraryId)
    // Up to here `copy` has the list of its source, from the spread above. It must be replaced
    // before the row is inserted, or the copy would name blocks that are embedded in the source.
    copy.blocksJson = blockRefsJson(blockRefs && copyEmbeddedBlocks(db, blockRefs, source, copy))
    insertPromptRow(db, copy)
    stampRow(db, 'prompts', copy.id)
    // `copyOf` goes along because a file can link to another prompt, whose id may have to be
    // exchanged like those of blocks and steps.
    copyFiles(db, id, copy.id, libraryId, now, copyOf)
    // The history of the source stays behind, so the copy gets a first version of its own, from
    // the same values as its row.
    capturePromptVersion(db, copy.id, copy, now)
    copyExpectedOutputs('prompt', id, copy.id, libraryId, now)
    return getPrompt(copy.id, libraryId)
  })
}

/**
 * Gives for an id what the copy of a prompt uses in its place. Anybody may send `copies`, so only
 * what is like its original and lies in the same library counts.
 */
function copiesToUse(db: DatabaseSync, copies: CopyInput['copies'], libraryId: string) {
  // Each key of `copies` is the id of an original and its value the id of the copy. The first half
  // finds blocks that aren't embedded in a prompt, the second prompts of the same format. If c is
  // a standard prompt and { c: 'd' } names a set, no row comes back and c stays in use.
  const rows = copies
    ? db
        .prepare(`
          SELECT key AS id, value AS copyId FROM json_each(:copies) JOIN blocks ON blocks.id = value
          WHERE workspace_id = :libraryId AND deleted_at IS NULL AND scoped_to_prompt_id IS NULL
          UNION ALL
          SELECT key, value FROM json_each(:copies)
          JOIN prompts AS copy ON copy.id = value JOIN prompts AS original ON original.id = key
          WHERE copy.workspace_id = :libraryId AND copy.deleted_at IS NULL
            AND copy.format = original.format`)
        .all({ copies: JSON.stringify(copies), libraryId })
    : []
  const copyIds = new Map(rows.map(({ id, copyId }) => [String(id), String(copyId)]))
  // An id without an accepted copy stands for itself, so callers can pass every id through this.
  return (id: string) => copyIds.get(id) ?? id
}

/**
 * The stored prompt and the patch give `next`, and what is saved is the difference between the
 * two. All of this is worked out before the transaction, which then holds the checks, the write
 * and the reading back.
 */
export function updatePrompt(
  id: string,
  save: Begun<PromptPatch>,
  libraryId = PERSONAL_LIBRARY_ID,
  marker: AiMarker | null = null,
): Prompt | null {
  const db = getDb()
  const stored = findStoredPrompt(db, id, libraryId)
  if (!stored) return null
  // A save that says what it began from is first brought together with what is stored now; one
  // without `began` is applied as it stands.
  const patch = save.began ? settledPatch(stored, saveOfPresentKind(save, stored)) : save
  const next = changedPrompt(stored, patch)
  keepUnreadable(db, next, stored)
  // The plan goes by the stored format, not by anything in the patch.
  const files = patch.files ? planFiles(db, id, libraryId, stored.format, patch.files) : null
  const change = promptChange(next, stored, files)
  const now = new Date().toISOString()

  return withItemTransaction(db, () => {
    // Tags are compared separately, as a save can change them without moving the time. The write
    // rule is told whether either has happened.
    const content = change.movesTime || tagsMoved(next.tags, stored.tags)
    assertCanWrite(db, libraryId, { content })
    assertLinks(db, next, stored)
    saveChangedPrompt(db, next, stored, change, now, marker)
    return getPrompt(id, libraryId)
  })
}

function settledPatch(stored: StoredPrompt, save: Begun<PromptPatch>): PromptPatch {
  const { id, libraryId } = stored
  const patch = settled(save, promptToSettle(id, save, libraryId), libraryId)
  // Settling gives only the order of the ids, so the full steps are put together again from the
  // stored ones.
  return patch.promptIds
    ? { ...patch, promptSteps: rearrangedSteps(patch.promptIds, stored) }
    : patch
}

/** The prompt as its readers have it; with its files, in the form of a save, where that brings any. */
export function promptToSettle(
  id: string,
  { files }: Pick<PromptPatch, 'files'>,
  libraryId: string,
): Prompt & Pick<PromptPatch, 'files'> {
  // Callers must have found the prompt in this library already, since a null would pass unnoticed
  // here.
  const prompt = getPrompt(id, libraryId)!
  if (!files) return prompt
  // A file with a text of its own becomes its path and text; one that stands for another prompt
  // becomes its path and that prompt's id as `documentId`. Both sides of the comparison then have
  // the same form.
  const stored = readFilesWithText(getDb(), id).map(({ path, text, linkedPromptId }) =>
    linkedPromptId === null ? { path, text } : { path, documentId: linkedPromptId },
  )
  return { ...prompt, files: stored }
}

/** Only what is new is checked: a prompt can be saved while something that it already names is gone. */
function assertLinks(db: DatabaseSync, next: StoredPrompt, stored: StoredPrompt) {
  const { libraryId } = stored
  if (next.folderId !== stored.folderId) assertFolderInLibrary(db, next.folderId, libraryId)
  // The list that a text has kept may name blocks that lie elsewhere by now.
  if (next.blocksJson !== stored.blocksJson || next.saveMode !== stored.saveMode) {
    // A change of `saveMode` is enough to get here: going from static to dynamic brings a kept
    // list back into use although its JSON is the same.
    const blockRefs = usedRefs(next)
    assertNoCrossLibraryRefs(db, libraryId, blockRefs)
    // The references stored before are passed along, so that those which the prompt already had
    // can be told from new ones.
    assertNewRefs(db, next.id, blockRefs, parseBlockRefs(stored.blocksJson) ?? [])
  }
  if (next.stepsJson !== stored.stepsJson) {
    // The earlier ids let a step stay whose prompt has been deleted since.
    const before = parsePromptIds(stored.stepsJson) ?? []
    assertPromptSetSteps(db, libraryId, parsePromptIds(next.stepsJson) ?? [], before)
  }
}

/** The blocks embedded in the prompt stay active. */
export function setPromptArchived(
  id: string,
  archived: boolean,
  libraryId = PERSONAL_LIBRARY_ID,
): Prompt | null {
  return setArchived('prompt', id, archived, libraryId) ? getPrompt(id, libraryId) : null
}

/** `at`: the time of all that goes together. */
export function deletePrompt(
  id: string,
  libraryId = PERSONAL_LIBRARY_ID,
  at = new Date().toISOString(),
) {
  const db = getDb()
  // Deleting a prompt that is already gone, or lies in another library, does nothing and raises no
  // error.
  if (!isLive(db, 'prompt', id, libraryId)) return
  withTransaction(db, () => {
    assertCanWrite(db, libraryId)
    // The row is only marked and stays in the table, out of reach of the reads above, until
    // `deletePromptCascade` removes it.
    markPromptsDeleted(db, [id], at)
  })
}

/** Removes prompts for good, inside the caller's transaction. Their versions go with the rows. */
export function deletePromptCascade(db: DatabaseSync, ids: readonly string[]) {
  // Everything that belongs to the prompts goes first and their rows last, so that each step,
  // above all the search for embedded blocks, still finds the prompts in place.
  deleteNotesForEntities('prompt', ids)
  deleteExpectedOutputsForEntities('prompt', ids)
  for (const id of ids) deleteFilesForPrompt(db, id)
  deleteBlockCascade(db, embeddedBlockIds(db, ids))
  // All ids travel as one JSON parameter, so a single statement serves a list of any length, and
  // an empty one removes nothing.
  db.prepare(`DELETE FROM prompts WHERE id ${IN_JSON_IDS}`).run(JSON.stringify(ids))
}

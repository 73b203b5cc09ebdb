/** Saves a standard prompt whose composition is given as blocks code. */

import type { DatabaseSync } from 'node:sqlite'
import {
  type AiMarker,
  type BlockRef,
  PERSONAL_LIBRARY_ID,
  type Prompt,
} from '../../../shared/items.ts'
import { asOneText } from '../../../shared/markdown/asOneText.ts'
import { writtenText } from '../../../shared/markdown/writtenText.ts'
import type { Begun } from '../../../shared/schemas/began.ts'
import type { PromptFromCodeInput } from '../../../shared/schemas/prompts.ts'
import { type ComposeBlock, composePromptText } from '../../../shared/text/blocks.ts'
import { type BlocksCodeEntry, parseBlocksCode } from '../../../shared/text/blocksCode.ts'
import { isSkillType } from '../../../shared/text/categories.ts'
import { getDb } from '../../storage/database.ts'
import { readBlockFormat } from '../../storage/settings.ts'
import { parseBlockRefs } from '../../storage/storedLists.ts'
import { assertCanWrite } from '../../storage/writeRules.ts'
import { assertFolderInLibrary, withItemTransaction } from '../folders.ts'
import {
  type AppliedCode,
  applyBlocksCode,
  BlocksCodeError,
  type CodeSave,
  withOwnBlocks,
} from './blocksCode.ts'
import { assertNoCrossLibraryRefs } from './crossLibrary.ts'
import { blockRefsJson, findStoredPrompt, keepUnreadable, type StoredPrompt } from './promptRows.ts'
import { changedPrompt, MarkdownDocumentError, newPrompt } from './promptRules.ts'
import { insertPrompt, promptChange, saveChangedPrompt } from './promptSaves.ts'
import { getPrompt, promptToSettle } from './prompts.ts'
import { PromptSetError } from './setSteps.ts'
import { settleCode } from './settleCode.ts'
import { planFiles } from './skillFilePlans.ts'

const NO_MARKERS: ReadonlyMap<number, AiMarker> = new Map()

/**
 * The blocks are written first, because composeFromCode fills in the text or the references that
 * insertPrompt then stores. Checks and writes share one transaction, so a refused entry leaves
 * neither blocks nor a prompt behind.
 */
export function createPromptFromCode(
  input: PromptFromCodeInput,
  libraryId = PERSONAL_LIBRARY_ID,
  marker: AiMarker | null = null,
  newBlockMarkers = NO_MARKERS,
): Prompt {
  const db = getDb()
  const prompt = newPrompt(input, libraryId)
  // A new prompt names no blocks yet, so no id is known and a reference to a deleted block is
  // refused.
  const entries = withOwnBlocks(db, readEntries(input.code), { prompt, knownIds: new Set() })
  const { id, folderId, createdAt: now } = prompt
  const files = input.files ? planFiles(db, id, libraryId, 'standard', input.files) : null

  return withItemTransaction(db, () => {
    assertCanWrite(db, libraryId)
    assertFolderInLibrary(db, folderId, libraryId)
    composeFromCode(db, entries, { prompt, now, newBlockMarkers })
    insertPrompt(db, prompt, files, marker)
    return getPrompt(id, libraryId)!
  })
}

/** The document replaces the whole composition. What the input leaves out is kept. */
export function updatePromptFromCode(
  id: string,
  save: Begun<PromptFromCodeInput>,
  libraryId = PERSONAL_LIBRARY_ID,
  marker: AiMarker | null = null,
  newBlockMarkers = NO_MARKERS,
): Prompt | null {
  const db = getDb()
  // The code is parsed before the lookup, so malformed code is refused even when the id finds no
  // prompt.
  const written = readEntries(save.code)
  const stored = findStoredPrompt(db, id, libraryId)
  if (!stored) return null
  assertHasComposition(stored)
  // Ids that the stored prompt already names stay usable, even if their block was deleted or is in
  // a library that this computer doesn't have.
  const sent = withOwnBlocks(db, written, { prompt: stored, knownIds: idsNamedBy(stored) })
  // With began, the save is settled against the prompt as it is now, which may have changed since
  // the edit started. Without it, the save applies as sent.
  const settled = save.began
    ? settleCode(save, save.began, sent, promptToSettle(id, save, libraryId))
    : null
  const { patch, entries } = settled ?? { patch: save, entries: sent }
  const prompt = changedPrompt(stored, patch)
  const files = patch.files ? planFiles(db, id, libraryId, 'standard', patch.files) : null
  const now = new Date().toISOString()

  return withItemTransaction(db, () => {
    assertCanWrite(db, libraryId)
    if (prompt.folderId !== stored.folderId) {
      assertFolderInLibrary(db, prompt.folderId, libraryId)
    }
    const code = { prompt, now, newBlockMarkers }
    // When the settled save keeps the composition, the blocks are still written, but the prompt's
    // own references and text stay as changedPrompt left them.
    const blocks = settled?.keepsComposition
      ? applyBlocksCode(db, entries, { ...code, knownIds: new Set() })
      : composeFromCode(db, entries, code, settled?.mergeRefs)
    keepUnreadable(db, prompt, stored)
    const change = promptChange(prompt, stored, files)
    // An embedded block can get new words while the prompt's reference to it stays the same, so
    // comparing the prompt with its stored row isn't enough. Promoting a block writes it without
    // changing its content: that moves the time but makes no version.
    change.movesTime ||= blocks.wroteAnyBlock
    change.makesVersion ||= blocks.wroteEmbeddedContentChange
    saveChangedPrompt(db, prompt, stored, change, now, marker)
    return getPrompt(id, libraryId)
  })
}

function readEntries(code: string): BlocksCodeEntry[] {
  const parsed = parseBlocksCode(code)
  if (!parsed.ok) throw new BlocksCodeError(parsed.message)
  return parsed.entries
}

function assertHasComposition({ format }: StoredPrompt) {
  if (format === 'markdown') {
    throw new MarkdownDocumentError('A Markdown document has no composition to edit as code.')
  }
  if (format === 'set') {
    throw new PromptSetError('A prompt set has no composition to edit as code.')
  }
}

/** Writes the document's blocks and gives the prompt its text or its list of blocks. */
function composeFromCode(
  db: DatabaseSync,
  entries: readonly BlocksCodeEntry[],
  save: Omit<CodeSave, 'knownIds'>,
  mergeRefs = (blockRefs: BlockRef[]) => blockRefs,
): AppliedCode {
  const { prompt } = save
  const isDynamic = prompt.saveMode === 'dynamic'
  // The references are checked before any block is written. A static prompt skips this, since it
  // keeps a copy of the text and no link to a block. The two flags only complete the shape here;
  // the stored ones come from applyBlocksCode.
  if (isDynamic) {
    const references = entries.filter((entry) => entry.kind === 'reference')
    const refs = references.map(({ id }) => ({
      blockId: id,
      includeName: false,
      includeType: false,
    }))
    assertNoCrossLibraryRefs(db, prompt.libraryId, refs)
  }
  // The known ids have to be read from the prompt now, before the next line replaces blocksJson.
  const applied = applyBlocksCode(db, entries, { ...save, knownIds: idsNamedBy(prompt) })
  // One of the two fields becomes null, so changing the save mode clears what the other mode had
  // stored.
  prompt.blocksJson = isDynamic ? blockRefsJson(mergeRefs(applied.blockRefs)) : null
  prompt.staticText = isDynamic ? null : staticTextOf(prompt, applied.composableBlocks)
  return applied
}

/** A Skill's text is plain Markdown, without the backslashes of the block editor. */
function staticTextOf({ promptType }: StoredPrompt, blocks: readonly ComposeBlock[]): string {
  // blockBreakMarks comes after the spread, so it is on whatever the stored format says.
  const text = composePromptText(blocks, { ...readBlockFormat(), blockBreakMarks: true })
  return isSkillType(promptType) ? writtenText(text) : asOneText(text)
}

/**
 * A list that can't be read names no ids and gives an empty set.
 */
function idsNamedBy({ blocksJson }: StoredPrompt): ReadonlySet<string> {
  return new Set((parseBlockRefs(blocksJson) ?? []).map((ref) => ref.blockId))
}

/** Applies a blocks-code document: writes the new blocks of a prompt and the changes to its own ones. */

import type { DatabaseSync } from 'node:sqlite'
import { AppError } from '../../../shared/errors.ts'
import type { AiMarker, Block, BlockRef } from '../../../shared/items.ts'
import type { ComposeBlock } from '../../../shared/text/blocks.ts'
import {
  type BlocksCodeEntry,
  type BlocksCodeNewBlock,
  type BlocksCodeReference,
  wordsOfReference,
} from '../../../shared/text/blocksCode.ts'
import { isLibraryVisible } from '../../storage/libraries.ts'
import { rowToBlock } from '../../storage/records.ts'
import { stampRow } from '../../storage/transactions.ts'
import { addBlock, withText, wordsChanged } from '../blocks/blockRows.ts'
import { newEmbeddedBlock, updateEmbeddedBlock } from '../blocks/embeddedBlocks.ts'
import { assertReadable } from '../unreadable.ts'
import { canUseBlocksOf, embeddedElsewhere } from './crossLibrary.ts'
import type { StoredPrompt } from './promptRows.ts'

export class BlocksCodeError extends AppError {
  constructor(message: string) {
    super(400, message)
  }
}

/** The save that a document belongs to. */
export type CodeSave = {
  /** The prompt as it will be: its folder takes the new blocks. */
  prompt: StoredPrompt
  now: string
  /** The ids of the blocks that the prompt named before. */
  knownIds: ReadonlySet<string>
  /** The AI rewrites behind new library blocks, by position in the document. */
  newBlockMarkers: ReadonlyMap<number, AiMarker>
}

export type AppliedCode = {
  blockRefs: BlockRef[]
  composableBlocks: ComposeBlock[]
  wroteAnyBlock: boolean
  /** The prompt's own blocks have new words, which its own versions must keep. */
  wroteEmbeddedContentChange: boolean
}

type AppliedEntry = { block: Block; wroteBlock: boolean; embeddedContentChanged: boolean }

export function applyBlocksCode(
  db: DatabaseSync,
  entries: readonly BlocksCodeEntry[],
  save: CodeSave,
): AppliedCode {
  const applied: AppliedCode = {
    blockRefs: [],
    composableBlocks: [],
    wroteAnyBlock: false,
    wroteEmbeddedContentChange: false,
  }
  for (const [position, entry] of entries.entries()) {
    const { includeName = false, includeType = false } = entry
    if (entry.kind === 'reference' && keepsPlace(db, entry.id, save)) {
      applied.blockRefs.push({ blockId: entry.id, includeName, includeType })
      continue
    }
    const { block, wroteBlock, embeddedContentChanged } =
      entry.kind === 'new'
        ? addNewBlock(db, entry, save, position)
        : applyReference(db, entry, save)
    const { id, type, name, content } = block
    applied.blockRefs.push({ blockId: id, includeName, includeType })
    applied.composableBlocks.push({ type, name, content, includeName, includeType })
    applied.wroteAnyBlock ||= wroteBlock
    applied.wroteEmbeddedContentChange ||= embeddedContentChanged
  }
  return applied
}

/** The entries, where those with an id that can't be used here are new blocks if they say enough. */
export function withOwnBlocks(
  db: DatabaseSync,
  entries: readonly BlocksCodeEntry[],
  { prompt, knownIds }: Pick<CodeSave, 'prompt' | 'knownIds'>,
): BlocksCodeEntry[] {
  return entries.map((entry) => {
    const rewritten = entry.kind === 'reference' && rewrittenBlock(db, entry, prompt.id)
    if (rewritten) return rewritten
    const words = entry.kind === 'reference' && wordsOfReference(entry)
    if (!words || keepsPlace(db, entry.id, { prompt, knownIds })) return entry
    const block = findUsableBlock(db, entry.id, prompt.libraryId)
    if (block && (block.scopedToPromptId ?? prompt.id) === prompt.id) return entry
    const { includeName = false, includeType = false } = entry
    return { kind: 'new', ...words, includeName, includeType, saveToLibrary: false }
  })
}

/**
 * Somebody has deleted a block of the prompt's own while its words were changed here: these stay, as a
 * new block in its place.
 */
function rewrittenBlock(
  db: DatabaseSync,
  entry: BlocksCodeReference,
  promptId: string,
): BlocksCodeNewBlock | null {
  const row = db
    .prepare(`
      SELECT * FROM blocks WHERE id = ? AND scoped_to_prompt_id = ? AND deleted_at IS NOT NULL`)
    .get(entry.id, promptId)
  if (!row) return null
  const deleted = rowToBlock(row)
  const { name = deleted.name, type = deleted.type, tags = deleted.tags } = entry
  const { content = deleted.content, includeName = false, includeType = false } = entry
  const words = { name, type, content, tags }
  if (!wordsChanged(words, deleted)) return null
  const { saveToLibrary = false } = entry
  return { kind: 'new', ...words, includeName, includeType, saveToLibrary }
}

function addNewBlock(
  db: DatabaseSync,
  entry: BlocksCodeNewBlock,
  { prompt, now, newBlockMarkers }: CodeSave,
  position: number,
): AppliedEntry {
  const block = newEmbeddedBlock(prompt, entry, now)
  if (entry.saveToLibrary) block.scopedToPromptId = null
  // The prompt's own version carries the marker for the blocks embedded in it.
  const marker = entry.saveToLibrary ? newBlockMarkers.get(position) : null
  addBlock(db, block, marker)
  return { block, wroteBlock: true, embeddedContentChanged: false }
}

/** A library block is used as it is, whatever the document says about it. */
function applyReference(
  db: DatabaseSync,
  entry: BlocksCodeReference,
  { prompt, now }: CodeSave,
): AppliedEntry {
  const stored = findUsableBlock(db, entry.id, prompt.libraryId)
  if (!stored) {
    const deleted = findUsableBlock(db, entry.id, prompt.libraryId, 'deleted')
    throw new BlocksCodeError(missingBlockProblem(entry, deleted))
  }
  // A static prompt takes the text over; a dynamic one may name a damaged block.
  if (prompt.saveMode === 'static') assertReadable(stored)
  if (stored.scopedToPromptId === null) {
    if (entry.saveToLibrary === false) {
      throw new BlocksCodeError(
        `Block "${stored.id}" (${stored.name}) is a shared block and can't be embedded.`,
      )
    }
    return { block: stored, wroteBlock: false, embeddedContentChanged: false }
  }
  if (stored.scopedToPromptId !== prompt.id) {
    throw new BlocksCodeError(embeddedElsewhere(stored.id))
  }

  const block: Block = {
    ...withText(db, stored, entry.content),
    name: entry.name ?? stored.name,
    type: entry.type ?? stored.type,
    tags: entry.tags ?? stored.tags,
    scopedToPromptId: entry.saveToLibrary ? null : prompt.id,
    updatedAt: now,
  }
  const embeddedContentChanged = wordsChanged(block, stored)
  const wroteBlock = embeddedContentChanged || entry.saveToLibrary === true
  if (!wroteBlock) return { block: stored, wroteBlock, embeddedContentChanged }
  updateEmbeddedBlock(db, block, stored)
  stampRow(db, 'blocks', block.id)
  return { block, wroteBlock, embeddedContentChanged }
}

function missingBlockProblem(
  { id, name, content }: BlocksCodeReference,
  deleted: Block | null,
): string {
  if (deleted) {
    return `The block "${deleted.name}" was deleted. Take it out, or restore it from Recently deleted.`
  }
  // Copied code names a deleted block, but has no text of it.
  return name && content === undefined
    ? `The block "${name}" isn't here, and this code doesn't hold its text. Take it out of the code, or restore the block where the code comes from and copy it again.`
    : `No block found with id "${id}".`
}

/** What a prompt named before stays in it, also when it is deleted or only another computer has it. */
function keepsPlace(
  db: DatabaseSync,
  id: string,
  { prompt, knownIds }: Pick<CodeSave, 'prompt' | 'knownIds'>,
): boolean {
  if (prompt.saveMode !== 'dynamic' || !knownIds.has(id)) return false
  return !db.prepare('SELECT 1 FROM blocks WHERE id = ? AND deleted_at IS NULL').get(id)
}

function findUsableBlock(
  db: DatabaseSync,
  id: string,
  libraryId: string,
  state: 'live' | 'deleted' = 'live',
): Block | null {
  const row = db.prepare('SELECT * FROM blocks WHERE id = ?').get(id)
  const block = row && (row.deleted_at === null) === (state === 'live') && rowToBlock(row)
  const isUsable =
    block && canUseBlocksOf(libraryId, block.libraryId) && isLibraryVisible(block.libraryId, db)
  return isUsable ? block : null
}

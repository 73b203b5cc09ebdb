/** Writes a composition as blocks code: to be saved, and to be read in the Code view. */
import type { Block, SaveMode } from '../../../shared/items.ts'
import {
  BLOCKS_CODE_FORMAT,
  type BlocksCodeEntry,
  type BlocksCodeReference,
  wordsOfReference,
} from '../../../shared/text/blocksCode.ts'
import { blockVariableNames, mergeNames } from '../../../shared/text/variableUsage.ts'
import type { BlockIncludes, Build, CanvasEntry, NewBlockDraft } from '../composition/build.ts'
import { type CanvasBlocks, lastName } from '../composition/canvasBlocks.ts'

type CodeEntry = Record<string, unknown>

/**
 * What a save sends, in order. A deleted block keeps its place, where it is again once it is
 * restored; only a prompt that becomes a text goes without it.
 */
export function savedEntries(
  build: Build,
  { lookup, removedNames }: CanvasBlocks,
  saveMode: SaveMode,
): CanvasEntry[] {
  return build.composition.state.entries.filter((entry) => {
    if (entry.kind === 'new') return build.newBlockDrafts.has(entry.instanceId)
    if (entry.kind === 'step') return false
    const isDeleted =
      lookup.get(entry.blockId) === null && lastName(removedNames, entry.blockId) !== null
    return saveMode === 'dynamic' || !isDeleted
  })
}

export function codeToSave(build: Build, blocks: CanvasBlocks, saveMode: SaveMode): string {
  return JSON.stringify(
    codeDocument(
      savedEntries(build, blocks, saveMode).map((entry) => {
        if (entry.kind === 'new') return newBlockEntry(build.newBlockDrafts.get(entry.instanceId)!)
        if (entry.kind === 'step') return {}
        return {
          id: entry.blockId,
          ...build.embeddedEdits.get(entry.blockId),
          ...includesOf(entry),
        }
      }),
    ),
  )
}

/** For people: with the words of every block. */
export function codeToShow(build: Build, blocks: CanvasBlocks): string {
  return prettyCode(
    savedEntries(build, blocks, 'dynamic').map((entry) => {
      if (entry.kind === 'new') {
        return newDraftToDisplayEntry(build.newBlockDrafts.get(entry.instanceId)!)
      }
      if (entry.kind === 'step') return {}
      const found = blocks.lookup.get(entry.blockId)
      return found
        ? blockToDisplayEntry(found.block, entry)
        : goneEntry(entry.blockId, lastName(blocks.removedNames, entry.blockId), entry)
    }),
  )
}

/** Typed code, completed and in order; `blocks`: those that it names, null where one is gone. */
export function formatCode(
  entries: readonly BlocksCodeEntry[],
  blocks: ReadonlyMap<string, Block | null>,
  ownerPromptId: string | null,
): string {
  return prettyCode(
    entries.map((entry) => {
      if (entry.kind === 'new') return newDraftToDisplayEntry(entry)
      const includes = {
        includeName: entry.includeName ?? false,
        includeType: entry.includeType ?? false,
      }
      const block = blocks.get(entry.id)
      if (!block) {
        return { ...goneEntry(entry.id, entry.name, includes), ...wordsOfReference(entry) }
      }
      if (block.scopedToPromptId === null) return blockToDisplayEntry(block, includes)
      const isOwn = block.scopedToPromptId === ownerPromptId
      const words = isOwn ? ownWords(entry) : wordsOfReference(entry)
      const saveToLibrary = isOwn ? entry.saveToLibrary : false
      return blockToDisplayEntry({ ...block, ...words }, includes, saveToLibrary)
    }),
  )
}

/** The name tells which block it was, also in another library. */
function goneEntry(
  id: string,
  name: string | null | undefined,
  includes: BlockIncludes,
): CodeEntry {
  return { id, ...(name && { name }), ...includesOf(includes) }
}

/** What typed code says of a block of its own prompt. */
function ownWords({ name, type, content, tags }: BlocksCodeReference): Partial<Block> {
  return {
    ...(name !== undefined && { name }),
    ...(type !== undefined && { type }),
    ...(content !== undefined && { content }),
    ...(tags !== undefined && { tags }),
  }
}

function blockToDisplayEntry(
  { id, name, type, content, tags, scopedToPromptId }: Block,
  includes: BlockIncludes,
  saveToLibrary = scopedToPromptId === null,
): CodeEntry {
  return {
    id,
    name,
    type,
    content,
    tags,
    saveToBlocksLibrary: saveToLibrary,
    ...includesOf(includes),
    variables: variablesOf(content),
  }
}

function newDraftToDisplayEntry(draft: NewBlockDraft): CodeEntry {
  return { ...newBlockEntry(draft), variables: variablesOf(draft.content) }
}

function newBlockEntry(draft: NewBlockDraft): CodeEntry {
  const { name, type, content, tags, saveToLibrary } = draft
  return {
    name,
    type,
    content,
    tags,
    ...includesOf(draft),
    saveToBlocksLibrary: saveToLibrary,
  }
}

function includesOf({ includeName, includeType }: BlockIncludes): BlockIncludes {
  return { includeName, includeType }
}

function variablesOf(content: string): string[] {
  return mergeNames(blockVariableNames(content))
}

function prettyCode(entries: readonly CodeEntry[]): string {
  return JSON.stringify(codeDocument(entries), null, 2)
}

function codeDocument(blocks: readonly CodeEntry[]) {
  return { brindlewickFormat: BLOCKS_CODE_FORMAT, blocks }
}

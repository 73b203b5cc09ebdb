/** What a blocks-code document changes of a prompt that others may have changed since its writer read it. */

import type { BlockRef, Prompt } from '../../../shared/items.ts'
import { settleSave } from '../../../shared/saves/settleSave.ts'
import type { Began } from '../../../shared/schemas/began.ts'
import type { PromptFromCodeInput, PromptPatch } from '../../../shared/schemas/prompts.ts'
import type { BlocksCodeEntry, BlocksCodeReference } from '../../../shared/text/blocksCode.ts'
import { getBlocksById } from '../blocks/blocks.ts'
import { assertNotMoved, assertNotOvertaken } from '../settled.ts'

type SettledCode = {
  patch: PromptPatch
  /** What is left to apply. */
  entries: BlocksCodeEntry[]
  /** The writer has changed only words of blocks: the prompt stays composed as others have left it. */
  keepsComposition: boolean
  /** The list that the document gives, once its new blocks have their ids, with what others did to theirs. */
  mergeRefs: (blockRefs: BlockRef[]) => BlockRef[]
}

export function settleCode(
  { code: _code, ...save }: PromptFromCodeInput,
  began: Began,
  entries: BlocksCodeEntry[],
  /** As it is stored; with its files, where the save brings any. */
  prompt: Prompt,
): SettledCode {
  assertNotMoved(began.libraryId, prompt.libraryId)
  const whole = settleSave({ ...save, blockRefs: refsOf(entries), began }, prompt)
  const words = settleWords(began, entries, prompt.id)
  const { blockRefs, ...patch } = whole.patch
  const keepsComposition = blockRefs === undefined
  const overtaken = { ...whole.overtaken, ...words.overtaken }
  const shown = new Set((blockRefs ?? shownRefs(prompt)).map((ref) => ref.blockId))
  if (!words.changes.every((entry) => shown.has(entry.id))) {
    // Others have taken the block out of the prompt: its new words would be seen by nobody.
    const { saveMode, staticText = null, blockRefs = null } = prompt
    Object.assign(overtaken, { saveMode, staticText, blockRefs })
  }
  assertNotOvertaken(overtaken)
  return {
    patch,
    entries: keepsComposition ? words.changes : words.entries,
    keepsComposition,
    mergeRefs: (blockRefs) =>
      settleSave({ blockRefs, began }, prompt).patch.blockRefs ?? prompt.blockRefs ?? [],
  }
}

/** A new block has no id yet, and so makes a list that no other one equals. */
function refsOf(entries: readonly BlocksCodeEntry[]) {
  return entries.map((entry) => ({
    blockId: entry.kind === 'reference' ? entry.id : null,
    includeName: entry.includeName ?? false,
    includeType: entry.includeType ?? false,
  }))
}

/** The words of each of the prompt's own blocks count by themselves. */
function settleWords(began: Began, entries: readonly BlocksCodeEntry[], promptId: string) {
  const ids = entries.flatMap((entry) => (entry.kind === 'reference' ? entry.id : []))
  const stored = new Map(getBlocksById(ids).map((block) => [block.id, block]))
  const changes: BlocksCodeReference[] = []
  const overtaken: Record<string, unknown> = {}
  const settled = entries.map((entry): BlocksCodeEntry => {
    if (entry.kind === 'new') return entry
    const block = stored.get(entry.id)
    if (block?.scopedToPromptId !== promptId) return entry
    const { name, type, content, tags, ...rest } = entry
    const sent = { name, type, content, tags }
    const words = settleSave({ ...sent, began: beganOf(began, entry.id) }, block)
    for (const [field, value] of Object.entries(words.overtaken)) {
      overtaken[`${placeOf(entry.id)}${field}`] = value
    }
    const left = { ...rest, ...words.patch }
    const hasWords = Object.values(words.patch).some((word) => word !== undefined)
    if (hasWords || rest.saveToLibrary) changes.push(left)
    return left
  })
  return { entries: settled, changes, overtaken }
}

/** How `began` and a refusal name the words of a block. */
const placeOf = (blockId: string) => `blocks.${blockId}.`

function beganOf(began: Began, blockId: string): Began {
  const place = placeOf(blockId)
  const named = Object.entries(began).filter(([path]) => path.startsWith(place))
  return {
    ...began.blocks?.[blockId],
    ...Object.fromEntries(named.map(([path, value]) => [path.slice(place.length), value])),
  }
}

function shownRefs({ saveMode, blockRefs = [] }: Prompt): readonly BlockRef[] {
  return saveMode === 'dynamic' ? blockRefs : []
}

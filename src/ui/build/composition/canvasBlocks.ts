/** What the cards stand for, as preview, Code view and save see it. */
import type { Block } from '../../../shared/items.ts'
import { type ComposeBlock, missingBlock } from '../../../shared/text/blocks.ts'
import type { BlockLookup } from '../../items/prompts/useBlocksById.ts'
import type { SkillCanvasEntry } from '../../items/skills/buildCanvasSkill.ts'
import type { Build, CanvasEntry } from './build.ts'

export interface CanvasBlocks {
  /** With the edits that are held for blocks of this prompt. */
  lookup: BlockLookup
  /**
   * The last names of blocks that were deleted, empty where nobody knows them any more. Null for
   * blocks that only another computer has: they stay in the prompt.
   */
  removedNames: ReadonlyMap<string, string | null>
}

export function withEdits(lookup: BlockLookup, edits: Build['embeddedEdits']): BlockLookup {
  if (edits.size === 0) return lookup
  const edited = new Map(lookup)
  for (const [id, edit] of edits) {
    const found = lookup.get(id)
    if (found) {
      const block = { ...found.block, ...edit }
      edited.set(id, { ...found, block })
    }
  }
  return edited
}

/** Whether a block belongs to the prompt that is built, and to no other. */
export function isOwnBlock({ activePrompt }: Build, { scopedToPromptId }: Block): boolean {
  return activePrompt !== null && scopedToPromptId === activePrompt.id
}

/** The saved blocks on the canvas, each once. */
export function referencedIds(entries: readonly CanvasEntry[]): string[] {
  const ids = entries.flatMap((entry) => (entry.kind === 'reference' ? entry.blockId : []))
  return [...new Set(ids)]
}

export function goneBlockIds(entries: readonly CanvasEntry[], lookup: BlockLookup): string[] {
  return referencedIds(entries).filter((id) => lookup.get(id) === null)
}

/** In the order of the cards, but for those that aren't read yet. */
export function orderedBlocks(
  build: Build,
  { lookup, removedNames }: CanvasBlocks,
): ComposeBlock[] {
  return build.composition.state.entries.flatMap((entry) => {
    if (entry.kind === 'new') return build.newBlockDrafts.get(entry.instanceId) ?? []
    const found = entry.kind === 'reference' ? lookup.get(entry.blockId) : undefined
    if (found === undefined || entry.kind === 'step') return []
    if (found === null) return missingBlock(lastName(removedNames, entry.blockId))
    const { content, type, name } = found.block
    return { content, type, name, includeName: entry.includeName, includeType: entry.includeType }
  })
}

/** A block that goes while it is on the canvas has been deleted. */
export function lastName(names: CanvasBlocks['removedNames'], id: string): string | null {
  const name = names.get(id)
  return name === undefined ? '' : name
}

/** The same for a Skill, where a block that is gone leaves a note in its place. */
export function skillEntries(
  build: Build,
  { lookup, removedNames }: CanvasBlocks,
): SkillCanvasEntry[] {
  return build.composition.state.entries.flatMap((entry): SkillCanvasEntry | never[] => {
    if (entry.kind === 'step') return []
    if (entry.kind === 'new') {
      const draft = build.newBlockDrafts.get(entry.instanceId)
      if (!draft) return []
      const { name, content, includeName } = draft
      return { kind: 'block', name, content, includeName }
    }
    const found = lookup.get(entry.blockId)
    if (found === undefined) return [] // not read yet
    const id = entry.blockId
    if (found === null) return { kind: 'missing', id, name: lastName(removedNames, id) }
    const { name, content } = found.block
    const { includeName } = entry
    return {
      kind: 'block',
      name,
      content,
      includeName,
      ...(found.archived && { archivedName: name }),
    }
  })
}

/** How a prompt's versions are told apart, and what a restore has left out. */
import type { Prompt, PromptVersion } from '../../../shared/items.ts'
import { writtenText } from '../../../shared/markdown/writtenText.ts'
import type { PromptRestoreResult } from '../../../shared/schemas/prompts.ts'
import { promptCategory, promptKindLabelId } from '../../../shared/text/categories.ts'
import { counted } from '../../../shared/text/counted.ts'
import { PROMPT_KIND_BADGE_LABELS } from '../../library/entries/promptKinds.ts'
import type { BlockLookup } from '../prompts/useBlocksById.ts'

/** A version doesn't say what format the prompt has: that never changes. */
export function versionKindLabel(version: PromptVersion, { format }: Prompt): string {
  const { saveMode, promptType } = version
  const category = promptCategory({ ...version, format })
  const kind = PROMPT_KIND_BADGE_LABELS[promptKindLabelId(format, saveMode, promptType)]
  return category ? `${category} · ${kind}` : kind
}

/** What became of a Skill's files since the version before it. */
export function changedFiles({ files = [] }: PromptVersion, before: PromptVersion): string[] {
  const former = new Map(before.files?.map((file) => [file.id, JSON.stringify(file)]))
  const changed = files.filter((file) => former.get(file.id) !== JSON.stringify(file))
  const removed = before.files?.filter(({ id }) => !files.some((file) => file.id === id)) ?? []
  return [
    ...changed.map(({ id, path }) => `${path} ${former.has(id) ? 'changed' : 'added'}`),
    ...removed.map(({ path }) => `${path} removed`),
  ]
}

/** The blocks that the versions name and don't hold themselves. */
export function namedBlockIds(versions: readonly PromptVersion[]): string[] {
  const ids = versions.flatMap((version) =>
    refsOf(version).filter((id) => ownBlockName(version, id) === undefined),
  )
  return [...new Set(ids)]
}

/** The names of its blocks, and the words of those that only this prompt has. */
export function compositionText(version: PromptVersion, lookup: BlockLookup): string {
  const own = (version.embeddedBlocks ?? []).filter(({ id }) => refsOf(version).includes(id))
  const words = own.map(({ name, content }) => `${name}:\n${writtenText(content)}`)
  return [blocksLine(version, lookup), ...words].join('\n\n')
}

export function blocksLine(version: PromptVersion, lookup: BlockLookup): string {
  const labels = refsOf(version).map((id) => blockLabel(version, id, lookup))
  if (labels.length === 0) return 'No blocks.'
  if (labels.includes(null)) return 'Loading…'
  return `${counted(labels.length, 'block')}: ${labels.join(', ')}`
}

export function stepsLine(
  { promptIds }: PromptVersion,
  /** Also those of archived prompts; null until these are known. */
  promptNames: ReadonlyMap<string, string> | null,
): string {
  if (!promptIds) return 'Steps not recorded in this version.'
  if (promptIds.length === 0) return 'No steps.'
  if (!promptNames) return 'Loading…'
  const names = promptIds.map((id) => promptNames.get(id) ?? '[Prompt removed]')
  return `${counted(names.length, 'step')}: ${names.join(', ')}`
}

/** Null: not known yet. */
function blockLabel(version: PromptVersion, id: string, lookup: BlockLookup): string | null {
  const ownName = ownBlockName(version, id)
  if (ownName !== undefined) return ownName
  const found = lookup.get(id)
  if (found === undefined) return null
  if (found === null) return '[Block removed]'
  return found.archived ? `${found.block.name} (archived)` : found.block.name
}

function refsOf({ blockRefs = [] }: PromptVersion): string[] {
  return blockRefs.map(({ blockId }) => blockId)
}

/** A version holds the blocks that belonged to the prompt alone. */
function ownBlockName({ embeddedBlocks }: PromptVersion, id: string): string | undefined {
  return embeddedBlocks?.find((block) => block.id === id)?.name
}

function isEmpty({ format, staticText = '', blockRefs = [] }: Prompt): boolean {
  return format === 'standard' && staticText.trim() === '' && blockRefs.length === 0
}

/** Empty when everything came back. `deletedIds`: the skipped blocks that are deleted. */
export function restoreNotice(
  { prompt, skippedEmbeddedBlocks, skippedFiles }: PromptRestoreResult,
  deletedIds: ReadonlySet<string>,
): string {
  const deleted = skippedEmbeddedBlocks.filter(({ id }) => deletedIds.has(id)).length
  const elsewhere = skippedEmbeddedBlocks.length - deleted
  const lines: string[] = []
  if (isEmpty(prompt)) lines.push('That version was empty, so this prompt is empty too.')
  if (elsewhere > 0) {
    const [isnt, it, wasnt] =
      elsewhere === 1 ? ["isn't", 'it', "wasn't"] : ["aren't", 'they', "weren't"]
    lines.push(
      `${counted(elsewhere, 'block')} from that version ${isnt} part of this prompt anymore, so ${it} ${wasnt} changed.`,
    )
  }
  if (deleted > 0) {
    const [was, it] = deleted === 1 ? ['was', 'it'] : ['were', 'them']
    lines.push(
      `${counted(deleted, 'block')} from that version ${was} deleted; only a library owner can bring ${it} back.`,
    )
  }
  if (skippedFiles.length > 0) {
    const paths = skippedFiles.map(({ path }) => `‘${path}’`).join(', ')
    lines.push(
      `${counted(skippedFiles.length, 'file')} from that version couldn't be brought back: ${paths}.`,
    )
  }
  return lines.length > 0 ? `Restored. ${lines.join(' ')}` : ''
}

import type { ListedBlock, ListedPrompt, PromptFormat } from '../../../shared/items.ts'
import { type PromptKindId, promptCategory, promptKind } from '../../../shared/text/categories.ts'
import type { VersionCounts } from '../../foundation/api/listSync.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { createMap } from '../../foundation/longLists/createMap.ts'
import { selectionKey } from './selection.ts'

interface EntryFields {
  /** As `entryKey` gives it; made only once, since selections ask for it all the time. */
  key: string
  id: string
  name: string
  /** A block's type, or a prompt's category; empty when there is none. */
  type: string
  tags: readonly string[]
  folderId: string | null
  rating: number | null
  favorite: boolean
  createdAt: string
  updatedAt: string
  /** 0 when it isn't known. */
  versionCount: number
  /** Set where the list can tell; without it, the item counts as personal. */
  libraryName?: string
}

interface BlockEntry extends EntryFields {
  kind: 'block'
  /** How many dynamic prompts use it. */
  usedByCount: number
  data: ListedBlock
}

interface PromptEntry extends EntryFields {
  kind: 'prompt'
  format: PromptFormat
  promptKind: PromptKindId
  data: ListedPrompt
}

/** A block or a prompt, as every list of the library shows it. */
export type ArtifactEntry = BlockEntry | PromptEntry

/** The same key as that of a selected item. */
export function entryKey(entry: ArtifactEntry): string {
  return entry.key
}

/** How a change of many items names it. */
export function entryRef({ kind, id, data }: ArtifactEntry) {
  return { entityType: kind, id, libraryId: data.libraryId }
}

export function idsByKind(entries: readonly ArtifactEntry[]) {
  const idsOf = (kind: ArtifactEntry['kind']) =>
    entries.filter((entry) => entry.kind === kind).map(({ id }) => id)
  return { blocks: idsOf('block'), prompts: idsOf('prompt') }
}

export function blockToEntry(block: ListedBlock, versionCount = 0, usedByCount = 0): ArtifactEntry {
  return {
    kind: 'block',
    key: selectionKey('block', block.id),
    ...sharedFields(block, versionCount),
    type: block.type,
    usedByCount,
    data: block,
  }
}

export function promptToEntry(prompt: ListedPrompt, versionCount = 0): ArtifactEntry {
  return {
    kind: 'prompt',
    key: selectionKey('prompt', prompt.id),
    ...sharedFields(prompt, versionCount),
    type: promptCategory(prompt),
    format: prompt.format ?? 'standard',
    promptKind: promptKind(prompt.format, prompt.saveMode),
    data: prompt,
  }
}

/** All blocks, then all prompts, each in their given order. */
export function toEntries(
  blocks: readonly ListedBlock[],
  prompts: readonly ListedPrompt[],
): ArtifactEntry[] {
  return [
    ...blocks.map((block) => blockToEntry(block)),
    ...prompts.map((prompt) => promptToEntry(prompt)),
  ]
}

/** The same with their counts; how many prompts use a block goes by its id. */
export function toCountedEntries(
  blocks: readonly ListedBlock[],
  prompts: readonly ListedPrompt[],
  versions: VersionCounts,
  uses: Counts,
): ArtifactEntry[] {
  return [
    ...countedBlocks(versions.blocks)(uses)(blocks),
    ...countedPrompts(versions.prompts)(prompts),
  ]
}

type Counts = ReadonlyMap<string, number>

const countedBlocks = cachedPer((versions: Counts) =>
  cachedPer((uses: Counts) =>
    createMap((block: ListedBlock) =>
      countedEntry(blockToEntry, block, versions.get(block.id), uses.get(block.id)),
    ),
  ),
)
const countedPrompts = cachedPer((versions: Counts) =>
  createMap((prompt: ListedPrompt) => countedEntry(promptToEntry, prompt, versions.get(prompt.id))),
)

const lastCounted = new WeakMap<ArtifactEntry['data'], ArtifactEntry>()

/** As long as an item and its counts are the same, so is its entry: then nothing draws it again. */
function countedEntry<Item extends ArtifactEntry['data']>(
  toEntry: (item: Item, versionCount: number, usedByCount: number) => ArtifactEntry,
  item: Item,
  versionCount = 0,
  usedByCount = 0,
): ArtifactEntry {
  const last = lastCounted.get(item)
  const isUsedAsMuch = last?.kind === 'prompt' || last?.usedByCount === usedByCount
  if (last?.versionCount === versionCount && isUsedAsMuch) return last
  const entry = toEntry(item, versionCount, usedByCount)
  lastCounted.set(item, entry)
  return entry
}

function sharedFields(item: ListedBlock | ListedPrompt, versionCount: number) {
  const { id, name, tags, folderId, rating, favorite, createdAt, updatedAt } = item
  return { id, name, tags, folderId, rating, favorite, createdAt, updatedAt, versionCount }
}

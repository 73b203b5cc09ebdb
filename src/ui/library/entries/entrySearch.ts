import type { Block, Folder } from '../../../shared/items.ts'
import { joinFields, normalizeQuery } from '../../../shared/text/search.ts'
import { dateSearchTokens } from '../../foundation/dates.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import type { ArtifactEntry } from './entries.ts'
import { kindLabel } from './entryLabels.ts'
import { folderPathLabel } from './folderTree.ts'

/** Where the text of an entry comes from that isn't its own. */
export interface SearchSources {
  folders: readonly Folder[]
  /** For the texts of dynamic prompts. */
  blocks: readonly Block[]
  /** False while the feature "Tags" is off. */
  withTags: boolean
}

/** Hand in the very same sources for each entry: their texts are then put together only once. */
export function matchesQuery(entry: ArtifactEntry, query: string, sources: SearchSources): boolean {
  const wanted = normalizeQuery(query)
  return wanted === '' || prepareSearchText(entry, sources).includes(wanted)
}

export function folderMatchesQuery(
  folder: Folder,
  query: string,
  folders: readonly Folder[],
): boolean {
  const wanted = normalizeQuery(query)
  return wanted === '' || folderSearchTexts(folders)(folder).includes(wanted)
}

/** The blocks that prompts may still use; the very same list for the same two lists. */
export function blocksToSearch(
  blocks: readonly Block[],
  archivedBlocks: readonly Block[],
): readonly Block[] {
  return joinedBlocks(blocks)(archivedBlocks)
}

/** A block's text, or a prompt's; a dynamic prompt has that of its blocks. */
export function entryTextContent(entry: ArtifactEntry, blocks: readonly Block[]): string {
  if (entry.kind === 'block') return entry.data.content
  const { saveMode, staticText = '', blockRefs = [] } = entry.data
  if (saveMode === 'static') return staticText
  const byId = blocksById(blocks)
  return blockRefs.map(({ blockId }) => byId.get(blockId)?.content ?? '').join(' ')
}

const searchTexts = new WeakMap<ArtifactEntry['data'], SearchSources & { text: string }>()

/** All that an entry is found by, in lower case: put together once, and asked at each key press. */
export function prepareSearchText(entry: ArtifactEntry, sources: SearchSources): string {
  const known = searchTexts.get(entry.data)
  if (known && isMadeOf(known, sources, entry)) return known.text
  const { folders, blocks, withTags } = sources
  const text = joinFields([
    entry.name,
    entry.type,
    kindLabel(entry),
    entry.kind === 'prompt' && entry.format === 'markdown' && 'Markdown',
    withTags && entry.tags.join(' '),
    folderPathLabel(folders, entry.folderId),
    dateSearchTokens(entry.createdAt),
    dateSearchTokens(entry.updatedAt),
    entryTextContent(entry, blocks),
  ])
  searchTexts.set(entry.data, { ...sources, text })
  return text
}

function isMadeOf(known: SearchSources, now: SearchSources, { kind }: ArtifactEntry): boolean {
  const sameBlocks = kind === 'block' || known.blocks === now.blocks
  return sameBlocks && known.folders === now.folders && known.withTags === now.withTags
}

const folderSearchTexts = cachedPer((folders: readonly Folder[]) =>
  cachedPer((folder: Folder) =>
    joinFields([
      folder.name,
      'folder',
      folderPathLabel(folders, folder.parentId),
      dateSearchTokens(folder.createdAt),
      dateSearchTokens(folder.updatedAt),
    ]),
  ),
)

const blocksById = cachedPer(
  (blocks: readonly Block[]) => new Map(blocks.map((block) => [block.id, block])),
)

const joinedBlocks = cachedPer((blocks: readonly Block[]) =>
  cachedPer((archivedBlocks: readonly Block[]) => [...blocks, ...archivedBlocks]),
)

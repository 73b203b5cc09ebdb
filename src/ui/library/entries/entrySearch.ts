import type { Folder, ListedBlock } from '../../../shared/items.ts'
import {
  joinedMatcher,
  joinFields,
  normalizeQuery,
  searchedNames,
} from '../../../shared/text/search.ts'
import { dateSearchTokens } from '../../foundation/dates.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { type ArtifactEntry, blockToEntry } from './entries.ts'
import { kindLabel } from './entryLabels.ts'
import { folderPathLabel } from './folderTree.ts'

/** Where the text of an entry comes from that isn't its own. */
export interface SearchSources {
  folders: readonly Folder[]
  /** For the texts of dynamic prompts. */
  blocks: readonly ListedBlock[]
  /** False while the feature "Tags" is off. */
  withTags: boolean
}

/** Hand in the very same sources for each entry: their texts are then put together only once. */
export function matchesQuery(entry: ArtifactEntry, query: string, sources: SearchSources): boolean {
  const wanted = normalizeQuery(query)
  return (
    wanted === '' ||
    prepareSearchText(entry, sources).text.includes(wanted) ||
    isInItsBlocks(entry, wanted, sources)
  )
}

/** Whether it is the text of a block or a prompt that matches; a dynamic prompt has that of its blocks. */
export function textMatchesQuery(
  entry: ArtifactEntry,
  query: string,
  sources: SearchSources,
): boolean {
  const wanted = normalizeQuery(query)
  return textOf(entry, sources).includes(wanted) || isInItsBlocks(entry, wanted, sources)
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
  blocks: readonly ListedBlock[],
  archivedBlocks: readonly ListedBlock[],
): readonly ListedBlock[] {
  return joinedBlocks(blocks)(archivedBlocks)
}

interface SearchText {
  folders: readonly Folder[]
  withTags: boolean
  text: string
  /** Where in it the entry's own text begins. */
  textAt: number
}

const searchTexts = new WeakMap<ArtifactEntry['data'], SearchText>()

/** All that an entry itself is found by, in lower case: put together once, and asked at each key press. */
export function prepareSearchText(entry: ArtifactEntry, sources: SearchSources): SearchText {
  const { folders, withTags } = sources
  const known = searchTexts.get(entry.data)
  if (known?.folders === folders && known.withTags === withTags) return known
  const about = [
    searchedNames(entry.data),
    entry.type,
    kindLabel(entry),
    entry.kind === 'prompt' && entry.format === 'markdown' && 'Markdown',
    withTags && entry.tags.join(' '),
    folderPathLabel(folders, entry.folderId),
    dateSearchTokens(entry.createdAt),
    dateSearchTokens(entry.updatedAt),
  ]
  // In one go: put together afterwards, the browser would copy each text at the first search.
  const text = joinFields([...about, ownText(entry)])
  const made = { folders, withTags, text, textAt: joinFields(about).length + 1 }
  searchTexts.set(entry.data, made)
  return made
}

function ownText(entry: ArtifactEntry): string | undefined {
  if (entry.kind === 'block') return entry.data.content
  return entry.data.saveMode === 'static' ? entry.data.staticText : ''
}

/** As searches compare it. */
function textOf(entry: ArtifactEntry, sources: SearchSources): string {
  const { text, textAt } = prepareSearchText(entry, sources)
  return text.slice(textAt)
}

/** Many prompts share their blocks: a search looks through each text once for all of them. */
function isInItsBlocks(entry: ArtifactEntry, wanted: string, sources: SearchSources): boolean {
  if (entry.kind === 'block' || entry.data.saveMode === 'static') return false
  if (lastLook.wanted !== wanted || lastLook.sources !== sources) {
    const byId = blocksById(sources.blocks)
    const textOfBlock = (id: string) => {
      const block = byId.get(id)
      if (!block) return ''
      const known = searchTexts.get(block)
      return known ? known.text.slice(known.textAt) : textOf(blockToEntry(block), sources)
    }
    lastLook = { wanted, sources, matches: joinedMatcher(wanted, textOfBlock) }
  }
  return lastLook.matches((entry.data.blockRefs ?? []).map(({ blockId }) => blockId))
}

let lastLook: {
  wanted: string
  sources: SearchSources | null
  matches: (blockIds: readonly string[]) => boolean
} = { wanted: '', sources: null, matches: () => false }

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
  (blocks: readonly ListedBlock[]) => new Map(blocks.map((block) => [block.id, block])),
)

const joinedBlocks = cachedPer((blocks: readonly ListedBlock[]) =>
  cachedPer((archivedBlocks: readonly ListedBlock[]) => [...blocks, ...archivedBlocks]),
)

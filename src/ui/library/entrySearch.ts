import type { Block, Folder } from '../../shared/items.ts'
import { cachedPer } from './cachedPer.ts'
import { dateSearchTokens } from './dates.ts'
import type { ArtifactEntry } from './entries.ts'
import { kindLabel } from './entryLabels.ts'
import { folderPathLabel } from './folderTree.ts'

type Field = string | null | undefined | false

/** Whether a text occurs in these fields, as it stands; it may run from one field into the next. */
export function matchesSearch(query: string, ...fields: readonly Field[]): boolean {
  return normalizeQuery(query) === '' || joinFields(fields).includes(normalizeQuery(query))
}

/** `blocks`: where the texts of dynamic prompts are found. */
export function matchesQuery(
  entry: ArtifactEntry,
  query: string,
  folders: readonly Folder[],
  blocks: readonly Block[],
  withTags = true,
): boolean {
  const wanted = normalizeQuery(query)
  return wanted === '' || entrySearchText(entry, folders, blocks, withTags).includes(wanted)
}

export function folderMatchesQuery(
  folder: Folder,
  query: string,
  folders: readonly Folder[],
): boolean {
  return matchesSearch(
    query,
    folder.name,
    'folder',
    folderPathLabel(folders, folder.parentId),
    dateSearchTokens(folder.createdAt),
    dateSearchTokens(folder.updatedAt),
  )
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

interface SearchText {
  folders: readonly Folder[]
  /** Null for a block, whose text is its own. */
  blocks: readonly Block[] | null
  withTags: boolean
  text: string
}

// Typing asks for the same texts at every key press; they are lower-cased only once.
const searchTexts = new WeakMap<ArtifactEntry['data'], SearchText>()

export function entrySearchText(
  entry: ArtifactEntry,
  folders: readonly Folder[],
  blocks: readonly Block[],
  withTags: boolean,
): string {
  const sources = { folders, blocks: entry.kind === 'prompt' ? blocks : null, withTags }
  const known = searchTexts.get(entry.data)
  if (known && isMadeOf(known, sources)) return known.text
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

function isMadeOf(known: SearchText, sources: Omit<SearchText, 'text'>): boolean {
  return (
    known.folders === sources.folders &&
    known.blocks === sources.blocks &&
    known.withTags === sources.withTags
  )
}

const blocksById = cachedPer(
  (blocks: readonly Block[]) => new Map(blocks.map((block) => [block.id, block])),
)

const joinedBlocks = cachedPer((blocks: readonly Block[]) =>
  cachedPer((archivedBlocks: readonly Block[]) => [...blocks, ...archivedBlocks]),
)

function normalizeQuery(query: string): string {
  return query.trim().toLowerCase()
}

function joinFields(fields: readonly Field[]): string {
  return fields.filter(Boolean).join(' ').toLowerCase()
}

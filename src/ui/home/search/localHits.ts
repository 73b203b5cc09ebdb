// What the interface finds by itself, at each key press and before the back end answers.
// The lists are kept in the order of their titles, so that no key press has to sort them.

import { compareCodeUnits } from '../../../shared/compareCodeUnits.ts'
import type { Folder, ListedBlock, ListedPrompt } from '../../../shared/items.ts'
import type { LibraryVariable } from '../../../shared/schemas/variables.ts'
import { type FeatureSwitches, isFeatureOn } from '../../../shared/settings/features.ts'
import {
  joinFields,
  matchesSearch,
  normalizeQuery,
  searchedNames,
} from '../../../shared/text/search.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { createSort } from '../../foundation/longLists/createSort.ts'
import type { Slices } from '../../foundation/longLists/slices.ts'
import { workThroughWhenIdle } from '../../foundation/longLists/workThroughWhenIdle.ts'
import {
  type ArtifactEntry,
  blockToEntry,
  entryKey,
  promptToEntry,
} from '../../library/entries/entries.ts'
import { kindLabel } from '../../library/entries/entryLabels.ts'
import {
  blocksToSearch,
  matchesQuery,
  prepareSearchText,
  type SearchSources,
  textMatchesQuery,
} from '../../library/entries/entrySearch.ts'
import { folderPathLabel, placeLabel } from '../../library/entries/folderTree.ts'
import { collectTags, tagUsage } from '../../library/entries/tags.ts'
import type { MatchField, SearchHit } from './searchHits.ts'

/** The most that a group of results lists. */
export const RESULT_LIMIT = 200

/** One more tells that there are more. */
const ENOUGH = RESULT_LIMIT + 1

/** What a search looks at, and the feature switches. Of archived blocks, only prompts have the texts. */
export interface SearchLists {
  blocks: readonly ListedBlock[]
  archivedBlocks: readonly ListedBlock[]
  prompts: readonly ListedPrompt[]
  variables: readonly LibraryVariable[]
  folders: readonly Folder[]
  features: FeatureSwitches
}

/** The order of the person's language; neither case nor accents count. */
export const compareTitles = new Intl.Collator(undefined, { sensitivity: 'base' }).compare

/** The best blocks and prompts; those with a key in `known` are left out. */
export function* findItems(
  query: string,
  lists: SearchLists,
  known: ReadonlySet<string>,
): Slices<SearchHit[]> {
  const sources = sourcesOf(lists)
  const blocks = yield* findBest(blocksByTitle(lists.blocks), query, sources, known)
  const prompts = yield* findBest(promptsByTitle(lists.prompts), query, sources, known)
  return [...blocks, ...prompts].map(({ key, entry }) => {
    const matches = localMatchFields(entry, query, sources)
    return entry.kind === 'block'
      ? { kind: 'block', key, group: 'blocks', block: entry.data, matches }
      : { kind: 'prompt', key, group: 'prompts', prompt: entry.data, matches }
  })
}

/**
 * Those with the text in their names come first; what comes after the last is never looked at. Whoever
 * types on looks for no more than before: what one letter has ruled out, the next one passes over.
 */
function* findBest(
  items: readonly ListedItem[],
  query: string,
  sources: SearchSources,
  known: ReadonlySet<string>,
): Slices<ListedItem[]> {
  const wanted = normalizeQuery(query)
  const last = lastLooks.get(items)
  const ruledOut: Set<ListedItem> =
    last?.sources === sources && wanted.includes(last.wanted) ? last.ruledOut : new Set()
  lastLooks.set(items, { sources, wanted, ruledOut })
  const isNamed = ({ name }: ListedItem) => name.includes(wanted)
  const found: ListedItem[] = []
  for (const item of items) {
    if (found.length >= ENOUGH) break
    if (isNamed(item) && !known.has(item.key)) found.push(item)
    yield
  }
  for (const item of items) {
    if (found.length >= ENOUGH) break
    if (isNamed(item) || known.has(item.key) || ruledOut.has(item)) continue
    if (item.description.includes(wanted) || matchesQuery(item.entry, query, sources)) {
      found.push(item)
    } else {
      ruledOut.add(item)
    }
    yield
  }
  return found
}

const lastLooks = new WeakMap<
  readonly ListedItem[],
  { sources: SearchSources; wanted: string; ruledOut: Set<ListedItem> }
>()

export function findVariables(query: string, { variables, features }: SearchLists): SearchHit[] {
  if (!isFeatureOn(features, 'variables')) return []
  return variables.flatMap((variable): SearchHit | [] => {
    const { id, name, description, value } = variable
    // As the name stands in texts, from which it may have been copied.
    const matches = fieldsWith(query, { name: `{{${name}}}`, description, value })
    const key = `variable:${id}`
    return matches.length > 0
      ? { kind: 'variable', key, group: 'variables', variable, matches }
      : []
  })
}

export function findTags(query: string, { blocks, prompts, features }: SearchLists): SearchHit[] {
  if (!isFeatureOn(features, 'tags')) return []
  return tagsInUse(blocks)(prompts)
    .filter((tag) => matchesSearch(query, tag))
    .slice(0, ENOUGH)
    .map((tag) => ({
      kind: 'tag',
      key: `tag:${tag}`,
      group: 'tags',
      tag,
      ...tagUsage(tag, blocks, prompts),
    }))
}

export function findFolders(query: string, { folders }: SearchLists): SearchHit[] {
  return foldersByTitle(folders)
    .filter(({ name }) => matchesSearch(query, name))
    .slice(0, ENOUGH)
    .map((folder) => ({
      kind: 'folder',
      key: `folder:${folder.id}`,
      group: 'folders',
      folder,
      location: placeLabel(folders, folder.libraryId, folder.parentId),
    }))
}

/**
 * Where the text was found: in what the person wrote, as the back end tells it, else around that;
 * "details" for what has no word of its own, such as a date.
 */
function localMatchFields(
  entry: ArtifactEntry,
  query: string,
  sources: SearchSources,
): MatchField[] {
  const { folders, withTags } = sources
  const { type, folderId } = entry
  const name = searchedNames(entry.data)
  const tags = withTags ? entry.tags.join(' ') : ''
  const content = textMatchesQuery(entry, query, sources)
  const around = { kind: kindLabel(entry), folder: folderPathLabel(folders, folderId) }
  const places: Texts[] =
    entry.kind === 'block'
      ? [
          { name, content, tags },
          { type, ...around },
        ]
      : [
          { name, description: entry.data.description, tags, content },
          { category: type, ...around },
        ]
  const found = places.map((texts) => fieldsWith(query, texts)).find(({ length }) => length > 0)
  return found ?? ['details']
}

/** Or whether the words stand there. */
type Texts = Partial<Record<MatchField, string | boolean>>

function fieldsWith(query: string, texts: Texts): MatchField[] {
  const fields = Object.keys(texts) as MatchField[]
  return fields.filter((field) => {
    const text = texts[field]
    return typeof text === 'string' ? text !== '' && matchesSearch(query, text) : text
  })
}

/** Does what the first search would have to do, while the page is idle; gives what stops it. */
export function prepareLocalSearch(lists: SearchLists): () => void {
  const { blocks, prompts, folders } = lists
  const sources = sourcesOf(lists)
  const stops = [
    workThroughWhenIdle(
      [
        () => blocksByTitle(blocks),
        () => promptsByTitle(prompts),
        () => foldersByTitle(folders),
        () => tagsInUse(blocks)(prompts),
      ],
      (prepare) => prepare(),
    ),
    workThroughWhenIdle(blocks, (block) => prepareSearchText(listedBlock(block).entry, sources)),
    workThroughWhenIdle(prompts, (prompt) =>
      prepareSearchText(listedPrompt(prompt).entry, sources),
    ),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

const sourcesOf = cachedPer(
  ({ blocks, archivedBlocks, folders, features }: SearchLists): SearchSources => ({
    blocks: blocksToSearch(blocks, archivedBlocks),
    folders,
    withTags: isFeatureOn(features, 'tags'),
  }),
)

interface ListedItem {
  key: string
  /** As a search compares them. */
  name: string
  description: string
  entry: ArtifactEntry
}

const BY_TITLE = {
  keyOf: (item: ListedItem) => item,
  compare: (a: ListedItem, b: ListedItem) => compareTitles(a.entry.name, b.entry.name),
  compareQuickly: (a: ListedItem, b: ListedItem) => compareCodeUnits(a.name, b.name),
}
const sortBlocks = createSort(BY_TITLE)
const sortPrompts = createSort(BY_TITLE)
const blocksByTitle = cachedPer((blocks: readonly ListedBlock[]) =>
  sortBlocks(blocks.map(listedBlock)),
)
const promptsByTitle = cachedPer((prompts: readonly ListedPrompt[]) =>
  sortPrompts(prompts.map(listedPrompt)),
)
const foldersByTitle = cachedPer((folders: readonly Folder[]) =>
  folders.toSorted((a, b) => compareTitles(a.name, b.name)),
)
const tagsInUse = cachedPer((blocks: readonly ListedBlock[]) =>
  cachedPer((prompts: readonly ListedPrompt[]) => collectTags(blocks, prompts)),
)

// A changed list holds mostly the same items.
const listedBlock = cachedPer((block: ListedBlock) => listedItem(blockToEntry(block)))
const listedPrompt = cachedPer((prompt: ListedPrompt) => listedItem(promptToEntry(prompt)))

function listedItem(entry: ArtifactEntry): ListedItem {
  const description = entry.kind === 'prompt' && entry.data.description
  return {
    key: entryKey(entry),
    name: joinFields([searchedNames(entry.data)]),
    description: joinFields([description]),
    entry,
  }
}

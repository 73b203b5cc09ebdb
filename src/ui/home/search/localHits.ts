// What the interface finds by itself, at each key press and before the back end answers.
// The lists are kept in the order of their titles, so that no key press has to sort them.

import type { Folder, ListedBlock, ListedPrompt } from '../../../shared/items.ts'
import { type FeatureSwitches, isFeatureOn } from '../../../shared/settings/features.ts'
import { joinFields, matchesSearch, normalizeQuery } from '../../../shared/text/search.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { workThroughWhenIdle } from '../../foundation/longLists/workThroughWhenIdle.ts'
import {
  type ArtifactEntry,
  blockToEntry,
  entryKey,
  promptToEntry,
} from '../../library/entries/entries.ts'
import { kindLabel } from '../../library/entries/entryLabels.ts'
import {
  matchesQuery,
  prepareSearchText,
  type SearchSources,
} from '../../library/entries/entrySearch.ts'
import { folderPathLabel } from '../../library/entries/folderTree.ts'
import { collectTags, tagUsage } from '../../library/entries/tags.ts'
import type { MatchField, SearchHit } from './searchHits.ts'

/** The most that a group of results lists. */
export const RESULT_LIMIT = 200

/** One more tells that there are more. */
const ENOUGH = RESULT_LIMIT + 1

/** The live items and folders that a search looks at, and the feature switches. */
export interface SearchLists {
  blocks: readonly ListedBlock[]
  prompts: readonly ListedPrompt[]
  folders: readonly Folder[]
  features: FeatureSwitches
}

/** The order of the person's language; neither case nor accents count. */
export const compareTitles = new Intl.Collator(undefined, { sensitivity: 'base' }).compare

/** The best blocks and prompts; those with a key in `known` are left out. */
export function findItems(
  query: string,
  lists: SearchLists,
  known: ReadonlySet<string>,
): SearchHit[] {
  return [blocksByTitle(lists.blocks), promptsByTitle(lists.prompts)].flatMap((items) =>
    findBest(items, query, sourcesOf(lists), known).map(({ key, entry }) => {
      const matches = localMatchFields(entry, query, lists)
      return entry.kind === 'block'
        ? { kind: 'block', key, group: 'blocks', block: entry.data, matches }
        : { kind: 'prompt', key, group: 'prompts', prompt: entry.data, matches }
    }),
  )
}

/** Those with the text in their names come first; what comes after the last is never looked at. */
function findBest(
  items: readonly ListedItem[],
  query: string,
  sources: SearchSources,
  known: ReadonlySet<string>,
): ListedItem[] {
  const wanted = normalizeQuery(query)
  const isNamed = ({ name }: ListedItem) => name.includes(wanted)
  const found = items.filter((item) => isNamed(item) && !known.has(item.key))
  for (const item of items) {
    if (found.length >= ENOUGH) break
    const isOther = !isNamed(item) && matchesQuery(item.entry, query, sources)
    if (isOther && !known.has(item.key)) found.push(item)
  }
  return found.slice(0, ENOUGH)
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
      location: folderPathLabel(folders, folder.parentId),
    }))
}

/** Where the text was found; "details" for what has no word of its own, such as a date. */
function localMatchFields(
  entry: ArtifactEntry,
  query: string,
  { folders, features }: Pick<SearchLists, 'folders' | 'features'>,
): MatchField[] {
  const isBlock = entry.kind === 'block'
  const texts: [MatchField, string][] = [
    ['name', entry.name],
    ['description', isBlock ? '' : entry.data.description],
    ['tags', isFeatureOn(features, 'tags') ? entry.tags.join(' ') : ''],
    [isBlock ? 'type' : 'category', entry.type],
    ['kind', kindLabel(entry)],
    ['folder', folderPathLabel(folders, entry.folderId)],
    ['content', isBlock ? entry.data.content : (entry.data.staticText ?? '')],
  ]
  const fields = texts.filter(([, text]) => text !== '' && matchesSearch(query, text))
  return fields.length > 0 ? fields.map(([field]) => field) : ['details']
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
    workThroughWhenIdle(blocks, (block) => prepareSearchText(blockToEntry(block), sources)),
    workThroughWhenIdle(prompts, (prompt) => prepareSearchText(promptToEntry(prompt), sources)),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

function sourcesOf({ blocks, folders, features }: SearchLists): SearchSources {
  return { blocks, folders, withTags: isFeatureOn(features, 'tags') }
}

interface ListedItem {
  key: string
  /** As a search compares it. */
  name: string
  entry: ArtifactEntry
}

const blocksByTitle = cachedPer((blocks: readonly ListedBlock[]) =>
  sortByName(blocks).map((block) => listedItem(blockToEntry(block))),
)
const promptsByTitle = cachedPer((prompts: readonly ListedPrompt[]) =>
  sortByName(prompts).map((prompt) => listedItem(promptToEntry(prompt))),
)
const foldersByTitle = cachedPer((folders: readonly Folder[]) => sortByName(folders))
const tagsInUse = cachedPer((blocks: readonly ListedBlock[]) =>
  cachedPer((prompts: readonly ListedPrompt[]) => collectTags(blocks, prompts)),
)

function sortByName<Item extends { name: string }>(items: readonly Item[]): Item[] {
  return items.toSorted((a, b) => compareTitles(a.name, b.name))
}

function listedItem(entry: ArtifactEntry): ListedItem {
  return { key: entryKey(entry), name: joinFields([entry.name]), entry }
}

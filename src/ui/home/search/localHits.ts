// What the interface finds by itself, at each key press and before the back end answers.
// The lists are kept in the order of their titles, so that no key press has to sort them.

import type { Folder, ListedBlock, ListedPrompt } from '../../../shared/items.ts'
import { type FeatureSwitches, isFeatureOn } from '../../../shared/settings/features.ts'
import { cachedPer } from '../../library/cachedPer.ts'
import { type ArtifactEntry, blockToEntry, entryKey, promptToEntry } from '../../library/entries.ts'
import { kindLabel } from '../../library/entryLabels.ts'
import {
  matchesQuery,
  matchesSearch,
  prepareSearchText,
  type SearchSources,
} from '../../library/entrySearch.ts'
import { folderPathLabel } from '../../library/folderTree.ts'
import { collectTags, tagUsage } from '../../library/tags.ts'
import { workThroughWhenIdle } from '../../library/workThroughWhenIdle.ts'
import type { MatchField, SearchHit } from './searchHits.ts'

/** The live items and folders that a search looks at, and the feature switches. */
export interface SearchLists {
  blocks: readonly ListedBlock[]
  prompts: readonly ListedPrompt[]
  folders: readonly Folder[]
  features: FeatureSwitches
}

/** The order of the person's language; neither case nor accents count. */
export const compareTitles = new Intl.Collator(undefined, { sensitivity: 'base' }).compare

/** Blocks and prompts, the best `limit` of each; those with a key in `known` are left out. */
export function findItems(
  query: string,
  lists: SearchLists,
  known: ReadonlySet<string>,
  limit: number,
): SearchHit[] {
  const sources = sourcesOf(lists)
  return [blocksByTitle(lists.blocks), promptsByTitle(lists.prompts)].flatMap((entries) => {
    const found = entries.filter(
      (entry) => matchesQuery(entry, query, sources) && !known.has(entryKey(entry)),
    )
    const { named = [], others = [] } = Object.groupBy(found, ({ name }) =>
      matchesSearch(query, name) ? 'named' : 'others',
    )
    return [...named, ...others]
      .slice(0, limit)
      .map((entry) => entryToHit(entry, localMatchFields(entry, query, lists)))
  })
}

export function findTags(query: string, { blocks, prompts, features }: SearchLists): SearchHit[] {
  if (!isFeatureOn(features, 'tags')) return []
  return tagsInUse(blocks)(prompts)
    .filter((tag) => matchesSearch(query, tag))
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
    .map((folder) => ({
      kind: 'folder',
      key: `folder:${folder.id}`,
      group: 'folders',
      folder,
      location: folderPathLabel(folders, folder.parentId),
    }))
}

/** Where the text was found; "details" for what has no word of its own, such as a date. */
export function localMatchFields(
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

function entryToHit(entry: ArtifactEntry, matches: MatchField[]): SearchHit {
  const key = entryKey(entry)
  return entry.kind === 'block'
    ? { kind: 'block', key, group: 'blocks', block: entry.data, matches }
    : { kind: 'prompt', key, group: 'prompts', prompt: entry.data, matches }
}

const blocksByTitle = cachedPer((blocks: readonly ListedBlock[]) =>
  sortByName(blocks.map((block) => blockToEntry(block))),
)
const promptsByTitle = cachedPer((prompts: readonly ListedPrompt[]) =>
  sortByName(prompts.map((prompt) => promptToEntry(prompt))),
)
const foldersByTitle = cachedPer((folders: readonly Folder[]) => sortByName(folders))
const tagsInUse = cachedPer((blocks: readonly ListedBlock[]) =>
  cachedPer((prompts: readonly ListedPrompt[]) => collectTags(blocks, prompts)),
)

function sortByName<Item extends { name: string }>(items: readonly Item[]): Item[] {
  return items.toSorted((a, b) => compareTitles(a.name, b.name))
}

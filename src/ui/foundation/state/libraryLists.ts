import type { Folder, ListedBlock, ListedPrompt, ListNews } from '../../../shared/items.ts'
import type { LibraryVariable } from '../../../shared/schemas/variables.ts'
import { type FeatureSwitches, isFeatureOn } from '../../../shared/settings/features.ts'
import type { UnresolvedVariables } from '../../../shared/text/variableUsage.ts'
import { apiClient } from '../api/apiClient.ts'
import {
  applyListNews,
  applyUnresolvedNews,
  applyVersionCountsDelta,
  createListSync,
  EMPTY_UNRESOLVED,
  EMPTY_VERSION_COUNTS,
  refreshTogether,
  type VersionCounts,
} from '../api/listSync.ts'

/** The lists of every library on this computer. */
export interface LibraryLists {
  blocks: ListedBlock[]
  archivedBlocks: ListedBlock[]
  prompts: ListedPrompt[]
  archivedPrompts: ListedPrompt[]
  folders: Folder[]
  variables: LibraryVariable[]
  versionCounts: VersionCounts
  /** The variables that an item uses and nothing defines, by item id. */
  unresolved: UnresolvedVariables
}

export const EMPTY_LISTS: LibraryLists = {
  blocks: [],
  archivedBlocks: [],
  prompts: [],
  archivedPrompts: [],
  folders: [],
  variables: [],
  versionCounts: EMPTY_VERSION_COUNTS,
  unresolved: EMPTY_UNRESOLVED,
}

interface LibraryListsOptions {
  onChange: (lists: LibraryLists) => void
  /** The feature switches at the moment of a reload. */
  features: () => FeatureSwitches
  client?: Pick<typeof apiClient, 'blocks' | 'prompts' | 'folders' | 'variables' | 'versionCounts'>
}

/** Keeps the lists up to date. A reload is done when what it read is on screen. */
export function createLibraryLists({
  onChange: show,
  features,
  client = apiClient,
}: LibraryListsOptions) {
  let lists = EMPTY_LISTS
  function onChange(change: Partial<LibraryLists>) {
    lists = { ...lists, ...change }
    show(lists)
  }
  const blocks = listOf(client.blocks.news, (blocks) => onChange({ blocks }))
  const archivedBlocks = listOf(client.blocks.archivedNews, (archivedBlocks) =>
    onChange({ archivedBlocks }),
  )
  const prompts = listOf(client.prompts.news, (prompts) => onChange({ prompts }))
  const archivedPrompts = listOf(client.prompts.archivedNews, (archivedPrompts) =>
    onChange({ archivedPrompts }),
  )
  const folders = listOf(client.folders.news, (folders) => onChange({ folders }))
  const variables = listOf(client.variables.news, (variables) => onChange({ variables }))
  const versionCounts = createListSync({
    fetch: client.versionCounts.news,
    apply: applyVersionCountsDelta,
    initial: EMPTY_VERSION_COUNTS,
    onChange: (versionCounts) => onChange({ versionCounts }),
  })
  const unresolved = createListSync({
    fetch: client.variables.unresolvedNews,
    apply: applyUnresolvedNews,
    initial: EMPTY_UNRESOLVED,
    onChange: (unresolved) => onChange({ unresolved }),
  })
  const items = [blocks, archivedBlocks, prompts, archivedPrompts, folders, variables]
  const shownVersionCounts = () =>
    isFeatureOn(features(), 'versionHistory') ? versionCounts : undefined

  return {
    /** The lists at this moment: for what is done later than it was drawn. */
    latestLists: () => lists,
    /** What the screens show first; what only adds to it comes with the other reloads. */
    loadFirst: () => refreshTogether([blocks, prompts, folders, variables]),
    reloadBlocks: () => refreshTogether([blocks, archivedBlocks, shownVersionCounts()]),
    /** The archived prompts come with `reloadArchived`. */
    reloadPrompts: () => refreshTogether([prompts, shownVersionCounts()]),
    reloadFolders: () => folders.refresh(),
    reloadVariables: () => variables.refresh(),
    reloadArchived: () => refreshTogether([archivedBlocks, archivedPrompts]),
    reloadVersionCounts: () => refreshTogether([shownVersionCounts()]),
    /** After a change to whole libraries. */
    reloadAll: () => refreshTogether([...items, shownVersionCounts()]),
    reloadUnresolved: () => unresolved.refresh(),
    /** The next reloads read everything afresh. */
    reset() {
      for (const list of [...items, versionCounts, unresolved]) list.reset()
    },
  }
}

export type Reloads = Omit<
  ReturnType<typeof createLibraryLists>,
  'loadFirst' | 'reloadUnresolved' | 'reset'
>

function listOf<Item extends { id: string }>(
  fetch: (cursor: string) => Promise<ListNews<Item>>,
  onChange: (items: Item[]) => void,
) {
  return createListSync<Item[], ListNews<Item>>({
    fetch,
    apply: applyListNews,
    initial: [],
    onChange,
  })
}

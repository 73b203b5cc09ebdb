import type {
  Folder,
  ListDelta,
  ListedBlock,
  ListedPrompt,
  VersionCounts,
} from '../../../shared/items.ts'
import type { ListedVariable } from '../../../shared/schemas/variables.ts'
import { type FeatureSwitches, isFeatureOn } from '../../../shared/settings/features.ts'
import { apiClient } from '../api/apiClient.ts'
import {
  applyListDelta,
  applyVersionCountsDelta,
  createListSync,
  EMPTY_VERSION_COUNTS,
  refreshTogether,
} from '../api/listSync.ts'

/** The lists of every library on this computer. */
export interface LibraryLists {
  blocks: ListedBlock[]
  archivedBlocks: ListedBlock[]
  prompts: ListedPrompt[]
  archivedPrompts: ListedPrompt[]
  folders: Folder[]
  variables: ListedVariable[]
  versionCounts: VersionCounts
}

export const EMPTY_LISTS: LibraryLists = {
  blocks: [],
  archivedBlocks: [],
  prompts: [],
  archivedPrompts: [],
  folders: [],
  variables: [],
  versionCounts: EMPTY_VERSION_COUNTS,
}

interface LibraryListsOptions {
  onChange: (change: Partial<LibraryLists>) => void
  /** The feature switches at the moment of a reload. */
  features: () => FeatureSwitches
  client?: Pick<typeof apiClient, 'blocks' | 'prompts' | 'folders' | 'variables' | 'versionCounts'>
}

/** Keeps the lists up to date. A reload is done when what it read is on screen. */
export function createLibraryLists({
  onChange,
  features,
  client = apiClient,
}: LibraryListsOptions) {
  const blocks = listOf(client.blocks.since, (blocks) => onChange({ blocks }))
  const archivedBlocks = listOf(client.blocks.archivedSince, (archivedBlocks) =>
    onChange({ archivedBlocks }),
  )
  const prompts = listOf(client.prompts.since, (prompts) => onChange({ prompts }))
  const archivedPrompts = listOf(client.prompts.archivedSince, (archivedPrompts) =>
    onChange({ archivedPrompts }),
  )
  const folders = listOf(client.folders.since, (folders) => onChange({ folders }))
  const variables = listOf(client.variables.since, (variables) => onChange({ variables }))
  const versionCounts = createListSync({
    fetch: client.versionCounts.since,
    apply: applyVersionCountsDelta,
    initial: EMPTY_VERSION_COUNTS,
    onChange: (versionCounts) => onChange({ versionCounts }),
  })
  const all = [blocks, archivedBlocks, prompts, archivedPrompts, folders, variables, versionCounts]
  const shownVersionCounts = () =>
    isFeatureOn(features(), 'versionHistory') ? versionCounts : undefined

  return {
    reloadBlocks: () => refreshTogether([blocks, archivedBlocks, shownVersionCounts()]),
    /** The archived prompts come with `reloadArchived`. */
    reloadPrompts: () => refreshTogether([prompts, shownVersionCounts()]),
    reloadFolders: () => folders.refresh(),
    reloadVariables: () => variables.refresh(),
    reloadArchived: () => refreshTogether([archivedBlocks, archivedPrompts]),
    reloadVersionCounts: () => refreshTogether([shownVersionCounts()]),
    /** The next reloads read everything afresh. */
    reset() {
      for (const list of all) list.reset()
    },
  }
}

export type Reloads = Omit<ReturnType<typeof createLibraryLists>, 'reset'>

function listOf<Item extends { id: string }>(
  fetch: (cursor: string) => Promise<ListDelta<Item>>,
  onChange: (items: Item[]) => void,
) {
  return createListSync<Item[], ListDelta<Item>>({
    fetch,
    apply: applyListDelta,
    initial: [],
    onChange,
  })
}

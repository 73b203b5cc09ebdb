/** What the person can narrow and sort the prompt panel by, and how that is remembered. */
import { compareCodeUnits } from '../../../shared/compareCodeUnits.ts'
import type { Folder } from '../../../shared/items.ts'
import { createSort } from '../../foundation/longLists/createSort.ts'
import type { SortDirection } from '../../foundation/table/columns.ts'
import type { ArtifactEntry } from '../../library/entries/entries.ts'
import { folderDescendantIds } from '../../library/entries/folderTree.ts'
import { kindIdOf } from '../../library/entries/promptKinds.ts'

export const PANEL_KINDS = [
  { id: 'favorites', label: 'Favorites' },
  { id: 'blocks', label: 'Blocks' },
  { id: 'static', label: 'Static Prompts' },
  { id: 'dynamic', label: 'Dynamic Prompts' },
  { id: 'markdown', label: 'Documents' },
  { id: 'skills', label: 'Skills' },
  { id: 'sets', label: 'Prompt sets' },
] as const
export type PanelKind = (typeof PANEL_KINDS)[number]['id']

/** Null: every kind. An empty set shows every kind too, since nothing would be of no use. */
export type PanelFilter = ReadonlySet<PanelKind> | null

export const PANEL_SORTS = [
  { value: 'created', label: 'Date created' },
  { value: 'favorite', label: 'Favorites' },
  { value: 'updated', label: 'Last modified' },
  { value: 'name', label: 'Name' },
  { value: 'rating', label: 'Rating' },
] as const
export type PanelSort = (typeof PANEL_SORTS)[number]['value']

/** Null: every folder. A folder's own folders count as well. */
export type FolderScope = string | null

const MARKS: readonly string[] = ['favorites', 'favorite', 'rating']

/** Hearts and stars can be switched off, and then nobody sorts or looks for them. */
export function isForMarks(id: PanelKind | PanelSort): boolean {
  return MARKS.includes(id)
}

export function matchesFilter(entry: ArtifactEntry, filter: PanelFilter): boolean {
  if (!filter || filter.size === 0) return true
  return filter.has(kindOf(entry)) || (filter.has('favorites') && entry.favorite)
}

export function withoutMarks(filter: PanelFilter): PanelFilter {
  return filter && new Set([...filter].filter((kind) => !isForMarks(kind)))
}

/** The ids of the folders that a scope takes in; null for every place. */
export function foldersOf(scope: FolderScope, folders: readonly Folder[]) {
  return scope === null ? null : new Set([scope, ...folderDescendantIds(folders, scope)])
}

export function startingDirection(sort: PanelSort): SortDirection {
  return sort === 'name' ? 'asc' : 'desc'
}

/** What is equal reads from A to Z, whatever the direction. */
export function createPanelSort(sort: PanelSort, direction: SortDirection) {
  const sign = direction === 'asc' ? 1 : -1
  const signOfNames = sort === 'name' ? sign : 1
  const compare = COMPARE[sort]
  return createSort<ArtifactEntry, ArtifactEntry>({
    keyOf: (entry) => entry,
    compare: (a, b) => sign * compare(a, b) || byName.compare(a.name, b.name),
    compareQuickly: (a, b) => signOfNames * compareCodeUnits(a.name, b.name),
  })
}

const byName = new Intl.Collator(undefined, { numeric: true })

const COMPARE: Record<PanelSort, (a: ArtifactEntry, b: ArtifactEntry) => number> = {
  created: (a, b) => compareTexts(a.createdAt, b.createdAt),
  updated: (a, b) => compareTexts(a.updatedAt, b.updatedAt),
  favorite: (a, b) => Number(a.favorite) - Number(b.favorite),
  rating: (a, b) => (a.rating ?? 0) - (b.rating ?? 0),
  name: (a, b) => byName.compare(a.name, b.name),
}

function compareTexts(a: string, b: string): number {
  return a < b ? -1 : Number(a > b)
}

function kindOf(entry: ArtifactEntry): PanelKind {
  if (entry.kind === 'block') return 'blocks'
  const kind = kindIdOf(entry.data)
  switch (kind) {
    case 'staticSkill':
    case 'dynamicSkill':
      return 'skills'
    case 'set':
      return 'sets'
  }
  return kind
}

export function readFilter(stored: string | null): PanelFilter {
  if (stored === null || stored === 'all') return null
  const ids = stored.split(',')
  return new Set(PANEL_KINDS.map(({ id }) => id).filter((id) => ids.includes(id)))
}

export function writeFilter(filter: PanelFilter): string {
  return filter ? [...filter].sort().join(',') : 'all'
}

const FOLDER = 'folder:'

export function readScope(stored: string | null, folders: readonly Folder[]): FolderScope {
  const id = stored?.startsWith(FOLDER) ? stored.slice(FOLDER.length) : null
  return folders.some((folder) => folder.id === id) ? id : null
}

export function writeScope(scope: FolderScope): string {
  return scope === null ? 'all' : FOLDER + scope
}

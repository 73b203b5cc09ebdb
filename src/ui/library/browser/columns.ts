import { compareCodeUnits } from '../../../shared/compareCodeUnits.ts'
import type { Folder } from '../../../shared/items.ts'
import { type FeatureSwitches, isFeatureOn } from '../../../shared/settings/features.ts'
import { dateLabel } from '../../foundation/dates.ts'
import { compareText } from '../../foundation/textOrder.ts'
import type { ArtifactEntry } from '../entries/entries.ts'
import {
  entryLocationLabel,
  kindLabel,
  libraryLabel,
  NO_CATEGORY_LABEL,
} from '../entries/entryLabels.ts'

/** Every column of the lists, in the order of the table. */
export const ARTIFACT_COLUMNS = [
  'favorite',
  'name',
  'kind',
  'type',
  'category',
  'typeCategory',
  'location',
  'library',
  'rating',
  'createdAt',
  'updatedAt',
  'versionCount',
  'usedByCount',
] as const

export type ColumnKey = (typeof ARTIFACT_COLUMNS)[number]

/** They name the columns in the header, the sort picker and the column chooser. */
export const ARTIFACT_SORT_LABELS: Readonly<Record<ColumnKey, string>> = {
  favorite: 'Fav',
  name: 'Name',
  kind: 'Kind',
  type: 'Type',
  category: 'Category',
  typeCategory: 'Type / Category',
  location: 'Location',
  library: 'Library',
  rating: 'Rating',
  createdAt: 'Date created',
  updatedAt: 'Last modified',
  versionCount: 'Versions',
  usedByCount: 'Used By',
}

export const ARTIFACT_COLUMN_DEFAULT_WIDTHS: Readonly<Record<ColumnKey, number>> = {
  favorite: 90,
  name: 200,
  kind: 90,
  type: 130,
  category: 130,
  typeCategory: 150,
  location: 150,
  library: 140,
  rating: 130,
  createdAt: 130,
  updatedAt: 130,
  versionCount: 100,
  usedByCount: 100,
}

export const HIDEABLE_ARTIFACT_COLUMNS = ARTIFACT_COLUMNS.filter((key) => key !== 'name')

/** The columns of features that are switched off. */
export function forcedHiddenColumns(features: FeatureSwitches): ReadonlySet<ColumnKey> {
  const hidden = new Set<ColumnKey>()
  if (!isFeatureOn(features, 'favoritesRatings')) hidden.add('favorite').add('rating')
  if (!isFeatureOn(features, 'versionHistory')) hidden.add('versionCount')
  return hidden
}

/** Without a team library there is nothing to tell apart. */
export function forcedHiddenLibraryColumn(hasTeamLibraries: boolean): ReadonlySet<ColumnKey> {
  return new Set(hasTeamLibraries ? [] : ['library'])
}

const RATING_VALUE_ORDER = [
  'Unrated',
  '1 star',
  '2 stars',
  '3 stars',
  '4 stars',
  '5 stars',
] as const

/** What a column shows for an entry; a column's filter chooses among these texts. */
export function columnDisplayValue(
  entry: ArtifactEntry,
  key: ColumnKey,
  folders: readonly Folder[],
): string {
  const isBlock = entry.kind === 'block'
  switch (key) {
    case 'favorite':
      return entry.favorite ? 'Yes' : 'No'
    case 'name':
      return entry.name
    case 'kind':
      return kindLabel(entry)
    case 'type':
      return isBlock ? entry.type : ''
    case 'category':
      return isBlock ? '' : entry.type || NO_CATEGORY_LABEL
    case 'typeCategory':
      return isBlock ? entry.type : entry.type || NO_CATEGORY_LABEL
    case 'location':
      return entryLocationLabel(entry, folders)
    case 'library':
      return libraryLabel(entry)
    case 'rating':
      return RATING_VALUE_ORDER[entry.rating ?? 0] ?? ''
    case 'createdAt':
    case 'updatedAt':
      return dateLabel(entry[key])
    case 'versionCount':
      return String(entry.versionCount)
    case 'usedByCount':
      return isBlock ? String(entry.usedByCount) : '—'
  }
}

/** How a column's filter lists a value. */
export function filterValueLabel(value: string): string {
  return value === '' ? '(Blanks)' : value
}

/** The chosen texts of each column that is filtered. */
export type ColumnFilters = ReadonlyMap<ColumnKey, ReadonlySet<string>>

/** An empty choice lets everything through. */
export function matchesColumnFilters(
  entry: ArtifactEntry,
  filters: ColumnFilters,
  folders: readonly Folder[],
): boolean {
  for (const [key, chosen] of filters) {
    if (chosen.size > 0 && !chosen.has(columnDisplayValue(entry, key, folders))) return false
  }
  return true
}

/** The values that a column's filter offers, in their order. */
export function distinctColumnValues(
  entries: readonly ArtifactEntry[],
  key: ColumnKey,
  folders: readonly Folder[],
): string[] {
  if (key === 'createdAt' || key === 'updatedAt') return distinctDays(entries, key)
  const values = new Set(entries.map((entry) => columnDisplayValue(entry, key, folders)))
  switch (key) {
    case 'rating':
      return RATING_VALUE_ORDER.filter((value) => values.has(value))
    case 'versionCount':
    case 'usedByCount':
      return [...values].sort((a, b) => countOf(a) - countOf(b))
    default: {
      const hasBlanks = values.delete('')
      // The first sort is quick, and leaves little to do for the language's order.
      const sorted = [...values].sort().sort(compareText)
      return hasBlanks ? [...sorted, ''] : sorted
    }
  }
}

function distinctDays(entries: readonly ArtifactEntry[], key: 'createdAt' | 'updatedAt'): string[] {
  const earliest = new Map<string, string>()
  for (const { [key]: time } of entries) {
    const day = dateLabel(time)
    const known = earliest.get(day)
    if (known === undefined || time < known) earliest.set(day, time)
  }
  return [...earliest].sort(([, a], [, b]) => compareCodeUnits(a, b)).map(([day]) => day)
}

/** "—" stands before every number. */
function countOf(shown: string): number {
  return shown === '—' ? -1 : Number(shown)
}

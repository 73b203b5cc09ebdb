/*
 * Defines the columns of the artifact lists: their keys, labels, which of them can be hidden, and
 * how each turns an entry into a shown text and a value to sort by. The helpers texts, dates,
 * counts and marks build one column each, and artifactColumns assembles them for a given list of
 * folders. ColumnKey is derived from the list of keys, so a new key also needs a label and a
 * column definition before the types fit.
 */
import type { Folder } from '../../../shared/items.ts'
import { type FeatureSwitches, isFeatureOn } from '../../../shared/settings/features.ts'
import { dateLabel } from '../../foundation/dates.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import type { Column, Columns } from '../../foundation/table/columns.ts'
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

/**
 * The name is left out, so it can't be offered for hiding.
 */
export const HIDEABLE_ARTIFACT_COLUMNS = ARTIFACT_COLUMNS.filter((key) => key !== 'name')

/** The columns of features that are switched off. */
export function forcedHiddenColumns(features: FeatureSwitches): ReadonlySet<ColumnKey> {
  // Empty when both features are on. Favorites and ratings share one switch and disappear
  // together.
  const hidden = new Set<ColumnKey>()
  if (!isFeatureOn(features, 'favoritesRatings')) hidden.add('favorite').add('rating')
  if (!isFeatureOn(features, 'versionHistory')) hidden.add('versionCount')
  return hidden
}

/** Without a team library there is nothing to tell apart. */
export function forcedHiddenLibraryColumn(hasTeamLibraries: boolean): ReadonlySet<ColumnKey> {
  return new Set(hasTeamLibraries ? [] : ['library'])
}

/**
 * The position is the number of stars. An entry without a rating reads position 0, and a number
 * beyond the list gives an empty text.
 */
const RATING_TEXTS = ['Unrated', '1 star', '2 stars', '3 stars', '4 stars', '5 stars'] as const

/** What the columns show of blocks and prompts; the folders name their places. */
export const artifactColumns = cachedPer(
  (folders: readonly Folder[]): Columns<ArtifactEntry, ColumnKey> => ({
    favorite: marks('favorite', ({ favorite }) => (favorite ? 'Yes' : 'No')),
    name: texts('name', ({ name }) => name),
    kind: texts('kind', kindLabel),
    type: texts('type', (entry) => (entry.kind === 'block' ? entry.type : '')),
    category: {
      ...texts('category', (entry) => (entry.kind === 'block' ? '' : categoryLabel(entry))),
      // Replaces the sort value from texts. A prompt without a category shows a label, but sorts
      // by its empty type and not by the words of that label.
      sortOf: (entry) => (entry.kind === 'block' ? '' : entry.type.toLowerCase()),
    },
    typeCategory: {
      ...texts('typeCategory', (entry) =>
        entry.kind === 'block' ? entry.type : categoryLabel(entry),
      ),
      // Blocks and prompts mix in one order here, and again an empty type sorts as empty whatever
      // label is shown.
      sortOf: ({ type }) => type.toLowerCase(),
    },
    location: texts('location', (entry) => entryLocationLabel(entry, folders)),
    library: texts('library', libraryLabel),
    rating: marks('rating', ({ rating }) => RATING_TEXTS[rating ?? 0] ?? ''),
    createdAt: dates('createdAt'),
    updatedAt: dates('updatedAt'),
    versionCount: counts('versionCount', ({ versionCount }) => versionCount),
    // Prompts stand before the blocks that nothing uses.
    usedByCount: counts('usedByCount', (entry) =>
      entry.kind === 'block' ? entry.usedByCount : -1,
    ),
  }),
)

/**
 * Sorting ignores case by default; a column that needs another order spreads the result and
 * overrides sortOf.
 */
function texts(key: ColumnKey, textOf: (entry: ArtifactEntry) => string): Column<ArtifactEntry> {
  const sortOf = (entry: ArtifactEntry) => textOf(entry).toLowerCase()
  return { label: ARTIFACT_SORT_LABELS[key], textOf, sortOf }
}

function dates(key: 'createdAt' | 'updatedAt'): Column<ArtifactEntry> {
  return {
    label: ARTIFACT_SORT_LABELS[key],
    textOf: (entry) => dateLabel(entry[key]),
    // Sorts by the stored time instead of the label, so entries whose labels are the same still
    // have an order between them.
    sortOf: (entry) => entry[key],
    isOrdered: true,
  }
}

/** A negative count stands for none at all. */
function counts(key: ColumnKey, sortOf: (entry: ArtifactEntry) => number): Column<ArtifactEntry> {
  // A count of 0 is shown as "0", and -1 as a dash.
  const textOf = (entry: ArtifactEntry) => (sortOf(entry) < 0 ? '—' : String(sortOf(entry)))
  return { label: ARTIFACT_SORT_LABELS[key], textOf, sortOf, isOrdered: true }
}

/**
 * Builds the columns for the heart and the stars, where many entries share a value and the name
 * has to settle their order.
 */
function marks(
  key: 'favorite' | 'rating',
  textOf: (entry: ArtifactEntry) => string,
): Column<ArtifactEntry> {
  return {
    label: ARTIFACT_SORT_LABELS[key],
    textOf,
    // A favorite counts 1 and any other entry 0. A missing rating becomes -1, which puts it below
    // one star.
    sortOf: (entry) => Number(entry[key] ?? -1),
    isOrdered: true,
    tieOf: ({ name }) => name.toLowerCase(),
  }
}

/**
 * A prompt keeps its category in type, so callers use this only for entries that are not blocks.
 */
function categoryLabel({ type }: ArtifactEntry): string {
  return type || NO_CATEGORY_LABEL
}

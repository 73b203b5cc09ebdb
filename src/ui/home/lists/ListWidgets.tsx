/*
 * Renders two lists of Home, the favorites and the recently updated items, in the same steps:
 * `useItems` supplies the items, a function of `listEntries.ts` picks and sorts them, and
 * `EntryList` draws the rows. Null passes through these steps as "not known yet" and draws
 * nothing, while an empty array shows the hint.
 */
import { cn } from '../../foundation/controls/cn.ts'
import { KeptScroller } from '../../foundation/state/KeptScroller.tsx'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useFeature, useSettings } from '../../foundation/state/useSettings.tsx'
import { RovingRows } from '../../foundation/table/RovingRows.tsx'
import type { ArtifactEntry } from '../../library/entries/entries.ts'
import { FIRST_COUNT, type FirstLists, useFirstItems } from '../../library/entries/useFirstItems.ts'
import { EmptyWidget } from '../EmptyWidget.tsx'
import type { WidgetProps } from '../widgetProps.ts'
import { ArtifactRowMini, KIND_COLUMNS } from './ArtifactRowMini.tsx'
import { favoriteEntries, recentEntries } from './listEntries.ts'

export function FavoritesWidget({ widget }: WidgetProps) {
  // The early items will do only if the favorites end within them, as a limit in another order
  // could pick any favorite.
  const items = useItems('favorite', (first) => !hasMoreFavorites(first))
  return (
    <EntryList
      widget={widget}
      entries={items && favoriteEntries(items, widget.config)}
      empty="No favorites yet — mark a block or prompt with the heart to see it here."
    />
  )
}

export function RecentWidget({ widget }: WidgetProps) {
  const { recentDays } = useSettings().settings
  const items = useItems('updatedAt')
  return (
    <EntryList
      widget={widget}
      entries={items && recentEntries(items, widget.config, recentDays)}
      empty="Nothing yet — create a block or prompt to see it here."
    />
  )
}

/** Those that come first in this order are enough; null until they are known. */
function useItems(sortKey: 'favorite' | 'updatedAt', areEnough = (_first: FirstLists) => true) {
  const lists = useAppData()
  // Called before the first return, since hooks must run in the same order on each render.
  const first = useFirstItems('all', { sortKey, sortDir: 'desc' })
  if (!lists.loading) return lists
  // The early items go last in the spread, so they replace the lists that are still loading.
  return first && areEnough(first) ? { ...lists, ...first } : null
}

/** The person may want to see the last of them first. */
function hasMoreFavorites({ blocks, prompts }: FirstLists): boolean {
  // With favorites sorted to the front, one in the last of the `FIRST_COUNT` places means that
  // more may follow. A shorter list has nothing at that index and counts as complete.
  return [blocks, prompts].some((items) => items[FIRST_COUNT - 1]?.favorite)
}

interface EntryListProps extends Pick<WidgetProps, 'widget'> {
  /** Null until they are known. */
  entries: readonly ArtifactEntry[] | null
  empty: string
}

function EntryList({ widget, entries, empty }: EntryListProps) {
  const { config } = widget
  const hasMarks = useFeature('favoritesRatings')
  if (!entries) return null
  if (entries.length === 0) return <EmptyWidget>{empty}</EmptyWidget>
  return (
    <RovingRows className="min-h-0 flex-1">
      <KeptScroller name={widget.id} className={cn('h-full scrolls-2 pb-2', KIND_COLUMNS)}>
        {entries.map((entry) => (
          <ArtifactRowMini
            key={entry.key}
            entry={entry}
            showsKind={config.showType}
            showsMarks={hasMarks && config.showMetadata}
          />
        ))}
      </KeptScroller>
    </RovingRows>
  )
}

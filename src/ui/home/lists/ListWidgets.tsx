import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useFeature, useSettings } from '../../foundation/state/useSettings.tsx'
import { RovingRows } from '../../foundation/table/RovingRows.tsx'
import type { ArtifactEntry } from '../../library/entries/entries.ts'
import { EmptyWidget } from '../EmptyWidget.tsx'
import type { WidgetProps } from '../widgetProps.ts'
import { ArtifactRowMini } from './ArtifactRowMini.tsx'
import { favoriteEntries, recentEntries } from './listEntries.ts'

export function FavoritesWidget({ widget }: WidgetProps) {
  return (
    <EntryList
      widget={widget}
      entries={favoriteEntries(useAppData(), widget.config)}
      empty="No favorites yet — star a block or prompt to see it here."
    />
  )
}

export function RecentWidget({ widget }: WidgetProps) {
  const { recentDays } = useSettings().settings
  return (
    <EntryList
      widget={widget}
      entries={recentEntries(useAppData(), widget.config, recentDays)}
      empty="Nothing yet — create a block or prompt to see it here."
    />
  )
}

interface EntryListProps extends Pick<WidgetProps, 'widget'> {
  entries: readonly ArtifactEntry[]
  empty: string
}

function EntryList({ widget: { config }, entries, empty }: EntryListProps) {
  const hasMarks = useFeature('favoritesRatings')
  if (useAppData().loading) return null
  if (entries.length === 0) return <EmptyWidget>{empty}</EmptyWidget>
  return (
    <RovingRows className="min-h-0 flex-1 scrolls-2 pb-2">
      {entries.map((entry) => (
        <ArtifactRowMini
          key={entry.key}
          entry={entry}
          showsKind={config.showType}
          showsMarks={hasMarks && config.showMetadata}
        />
      ))}
    </RovingRows>
  )
}

import type { ComponentProps } from 'react'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { useAppData } from '../../foundation/useAppData.tsx'
import { useFeature } from '../../foundation/useSettings.tsx'
import type { RowAction } from '../contracts.ts'
import type { ArtifactEntry } from '../entries.ts'
import { entryLocationLabel, entryTooltipText } from '../entryLabels.ts'
import { FavoriteHeart } from '../FavoriteHeart.tsx'
import { getEntryIcon } from '../itemIcons.ts'
import { LibraryBadge } from '../LibraryBadge.tsx'
import { StarRating } from '../StarRating.tsx'
import { useMarkEntry } from '../useMarkEntry.ts'
import { type ColumnKey, columnDisplayValue } from './columns.ts'
import { ListCell, ListRow } from './ListRow.tsx'
import { LocationLink } from './LocationLink.tsx'
import { QUIET } from './quiet.ts'
import { RowActions } from './RowActions.tsx'

export interface EntryViewProps {
  entry: ArtifactEntry
  selected: boolean
  onToggleSelect: () => void
  /** The detail pane shows it. */
  paneActive: boolean
  onLocationClick: (folderId: string | null) => void
  rowActions: readonly RowAction[]
}

interface ArtifactRowProps extends EntryViewProps, Omit<ComponentProps<'tr'>, 'children'> {
  columns: readonly ColumnKey[]
}

/** A block or prompt as a row of the table. What it isn't asked for goes to the `<tr>`. */
export function ArtifactRow({
  entry,
  columns,
  onLocationClick,
  rowActions,
  ...props
}: ArtifactRowProps) {
  const { folders } = useAppData()
  const showTags = useFeature('tags')
  const tooltip = entryTooltipText(entry, folders, {
    showFavoriteRating: columns.includes('favorite') && columns.includes('rating'),
    showTags,
    showVersionCount: columns.includes('versionCount'),
  })
  return (
    <ListRow
      name={entry.name}
      title={tooltip}
      actions={<RowActions actions={rowActions} entry={entry} />}
      {...props}
    >
      {columns.map((key) => (
        <EntryCell key={key} entry={entry} column={key} onLocationClick={onLocationClick} />
      ))}
    </ListRow>
  )
}

interface EntryCellProps extends Pick<EntryViewProps, 'entry' | 'onLocationClick'> {
  column: ColumnKey
}

function EntryCell({ entry, column, onLocationClick }: EntryCellProps) {
  const { folders } = useAppData()
  const { toggleFavorite, setRating } = useMarkEntry()
  const text = () => columnDisplayValue(entry, column, folders)

  switch (column) {
    case 'favorite':
      return (
        <ListCell>
          <FavoriteHeart
            favorite={entry.favorite}
            onToggle={() => toggleFavorite(entry)}
            className={entry.favorite ? undefined : QUIET}
          />
        </ListCell>
      )
    case 'name': {
      const Icon = getEntryIcon(entry)
      return (
        <ListCell className="font-medium text-text">
          <span className="flex items-center gap-2">
            <Icon aria-hidden className="text-text-2" />
            <span className="truncate">{entry.name}</span>
          </span>
        </ListCell>
      )
    }
    case 'location':
      return (
        <ListCell>
          <LocationLink
            label={entryLocationLabel(entry, folders, true)}
            onClick={() => onLocationClick(entry.folderId)}
          />
        </ListCell>
      )
    case 'library':
      return (
        <ListCell>
          {entry.data.libraryId === PERSONAL_LIBRARY_ID ? text() : <LibraryBadge name={text()} />}
        </ListCell>
      )
    case 'rating':
      return (
        <ListCell>
          <StarRating
            value={entry.rating}
            onChange={(rating) => setRating(entry, rating)}
            className={entry.rating === null ? QUIET : undefined}
          />
        </ListCell>
      )
    case 'createdAt':
    case 'updatedAt':
    case 'versionCount':
    case 'usedByCount':
      return <ListCell className="tabular-nums">{text()}</ListCell>
    default:
      return <ListCell>{text()}</ListCell>
  }
}

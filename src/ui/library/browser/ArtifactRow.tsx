import type { ComponentProps, ReactNode } from 'react'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import type { RowAction } from '../contracts.ts'
import type { ArtifactEntry } from '../entries/entries.ts'
import { entryTooltipText, libraryLabel } from '../entries/entryLabels.ts'
import { getEntryIcon } from '../entries/itemIcons.ts'
import { useMarkEntry } from '../entries/useMarkEntry.ts'
import { FavoriteHeart } from '../FavoriteHeart.tsx'
import { LibraryBadge } from '../LibraryBadge.tsx'
import { StarRating } from '../StarRating.tsx'
import { type ColumnKey, columnDisplayValue } from './columns.ts'
import { ListCell, ListRow } from './ListRow.tsx'
import { LocationLink } from './LocationLink.tsx'
import { QUIET } from './quiet.ts'
import { RowActions } from './RowActions.tsx'
import { RowName } from './RowName.tsx'

export interface EntryViewProps {
  entry: ArtifactEntry
  selected: boolean
  onToggleSelect: () => void
  /** The detail pane shows it. */
  paneActive: boolean
  /** The list shows its folder already. */
  isHere: boolean
  rowActions: readonly RowAction[]
}

interface ArtifactRowProps extends EntryViewProps, Omit<ComponentProps<'tr'>, 'children'> {
  columns: readonly ColumnKey[]
}

/** A block or prompt as a row of the table. What it isn't asked for goes to the `<tr>`. */
export function ArtifactRow({ entry, columns, isHere, rowActions, ...props }: ArtifactRowProps) {
  const { folders } = useAppData()
  const { toggleFavorite, setRating } = useMarkEntry()
  const showTags = useFeature('tags')
  const Icon = getEntryIcon(entry)

  function cellContent(column: ColumnKey): ReactNode {
    switch (column) {
      case 'favorite':
        return (
          <FavoriteHeart
            favorite={entry.favorite}
            onToggle={() => toggleFavorite(entry)}
            className={entry.favorite ? undefined : QUIET}
          />
        )
      case 'name':
        return (
          <span className="flex items-center gap-2 font-medium text-text">
            <Icon aria-hidden className="text-text-2" />
            <RowName name={entry.name} opens={props.onClick !== undefined} />
          </span>
        )
      case 'location':
        return <LocationLink entry={entry} isHere={isHere} />
      case 'library': {
        const name = libraryLabel(entry)
        return entry.data.libraryId === PERSONAL_LIBRARY_ID ? (
          name
        ) : (
          <LibraryBadge name={name} className="align-middle" />
        )
      }
      case 'rating':
        return (
          <StarRating
            value={entry.rating}
            onChange={(rating) => setRating(entry, rating)}
            className={entry.rating === null ? QUIET : undefined}
          />
        )
      default:
        return columnDisplayValue(entry, column, folders)
    }
  }

  return (
    <ListRow
      name={entry.name}
      title={entryTooltipText(entry, folders, {
        showFavoriteRating: columns.includes('favorite') && columns.includes('rating'),
        showTags,
        showVersionCount: columns.includes('versionCount'),
      })}
      actions={<RowActions actions={rowActions} entry={entry} />}
      {...props}
    >
      {columns.map((column) => (
        <ListCell key={column}>{cellContent(column)}</ListCell>
      ))}
    </ListRow>
  )
}

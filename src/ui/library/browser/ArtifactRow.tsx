/*
 * Draws one library entry as a table row, with a cell for each column key in the order given. The
 * name cell is built in the row itself, and cellContent fills the others: controls for marks,
 * location and library, plain text for the rest. Marks are changed through useMarkEntry, and the
 * props that the row doesn't take out go on to TableRow.
 */
import type { ComponentProps, ReactNode } from 'react'
import { useFolders } from '../../foundation/state/useAppData.tsx'
import { QUIET } from '../../foundation/table/quiet.ts'
import { NameCell, TableCell } from '../../foundation/table/Table.tsx'
import { TableRow } from '../../foundation/table/TableRow.tsx'
import type { RowAction } from '../contracts.ts'
import { type ArtifactEntry, entryKey } from '../entries/entries.ts'
import { getEntryIcon } from '../entries/itemIcons.ts'
import { useMarkEntry } from '../entries/useMarkEntry.ts'
import { FavoriteHeart } from '../FavoriteHeart.tsx'
import { LibraryOf } from '../LibraryBadge.tsx'
import { StarRating } from '../StarRating.tsx'
import { artifactColumns, type ColumnKey } from './columns.ts'
import { LocationLink } from './LocationLink.tsx'
import { RowActions } from './RowActions.tsx'
import { RowName } from './RowName.tsx'

/**
 * Shared by row and card, so that EntryItem can spread one set of props into either.
 */
export interface EntryViewProps {
  entry: ArtifactEntry
  selected: boolean
  onToggleSelect: () => void
  /** The detail pane shows it. */
  paneActive: boolean
  /** The list shows its folder already. */
  isHere: boolean
  /**
   * Drawn from as they were at the last render; on a click, RowActions looks up the current action
   * by its label.
   */
  rowActions: readonly RowAction[]
}

interface ArtifactRowProps extends EntryViewProps, Omit<ComponentProps<'tr'>, 'children'> {
  /**
   * Each key serves as the React key of its cell, so none may occur twice.
   */
  columns: readonly ColumnKey[]
}

/** A block or prompt as a row of the table. What it isn't asked for goes to the `<tr>`. */
export function ArtifactRow({
  entry,
  columns,
  selected,
  onToggleSelect,
  isHere,
  rowActions,
  ...props
}: ArtifactRowProps) {
  const folders = useFolders()
  const { toggleFavorite, setRating } = useMarkEntry()

  // Called for every column but the name, which needs a NameCell instead of a TableCell.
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
      case 'location':
        return <LocationLink entry={entry} isHere={isHere} />
      case 'library':
        return <LibraryOf libraryId={entry.data.libraryId} />
      // Only null counts as unrated and gets the QUIET class; a rated entry's stars go without it.
      case 'rating':
        return (
          <StarRating
            value={entry.rating}
            onChange={(rating) => setRating(entry, rating)}
            className={entry.rating === null ? QUIET : undefined}
          />
        )
      // A column that only shows text needs no case here, as its own textOf supplies the cell.
      default:
        return artifactColumns(folders)[column].textOf(entry)
    }
  }

  // The props are spread last and carry paneActive and the click handlers from EntryItem.
  return (
    <TableRow
      rowKey={entryKey(entry)}
      name={entry.name}
      selection={{ selected, onToggleSelect }}
      actions={<RowActions actions={rowActions} entry={entry} />}
      {...props}
    >
      {columns.map((column) =>
        column === 'name' ? (
          <NameCell key={column}>
            <RowName
              icon={getEntryIcon(entry)}
              name={entry.name}
              damaged={entry.data.unreadable}
              libraryId={entry.data.libraryId}
            />
          </NameCell>
        ) : (
          <TableCell key={column}>{cellContent(column)}</TableCell>
        ),
      )}
    </TableRow>
  )
}

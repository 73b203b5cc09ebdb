import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { Badge } from '../foundation/controls/Badge.tsx'
import { Button } from '../foundation/controls/Button.tsx'
import { cn } from '../foundation/controls/cn.ts'
import { dateLabel } from '../foundation/dates.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { QUIET } from '../foundation/table/quiet.ts'
import { SelectAllCheckbox } from '../foundation/table/SelectAllCheckbox.tsx'
import { HeaderCell, NameCell, STAYS_AT_END, Table, TableCell } from '../foundation/table/Table.tsx'
import { TableRow } from '../foundation/table/TableRow.tsx'
import { RowName } from '../library/browser/RowName.tsx'
import { type ArtifactEntry, entryKey } from '../library/entries/entries.ts'
import { entryLocationLabel, kindLabel } from '../library/entries/entryLabels.ts'
import { getEntryIcon } from '../library/entries/itemIcons.ts'
import { pageSelectionState, togglePage } from '../library/entries/selection.ts'
import { FavoriteHeart } from '../library/FavoriteHeart.tsx'
import { LibraryBadge } from '../library/LibraryBadge.tsx'
import { StarRating } from '../library/StarRating.tsx'
import type { useArchiveActions } from './useArchiveActions.ts'
import type { ListWork } from './useListWork.ts'

interface ArchivedTableProps {
  /** Those of the page. */
  entries: readonly ArtifactEntry[]
  work: ListWork
  actions: ReturnType<typeof useArchiveActions>
  onDelete: (entry: ArtifactEntry) => void
}

export function ArchivedTable({ entries, work, actions, onDelete }: ArchivedTableProps) {
  const hasRatings = useFeature('favoritesRatings')
  const keys = entries.map(entryKey)
  const state = pageSelectionState(work.selected, keys)
  return (
    <Table
      selectAll={
        <SelectAllCheckbox
          label="Select all on this page"
          allSelected={state === 'all'}
          someSelected={state === 'some'}
          onToggle={() => work.changeSelection(togglePage(work.selected, keys))}
          disabled={work.isBulkRunning}
        />
      }
      header={
        <>
          {hasRatings && (
            <HeaderCell>
              <span className="sr-only">Favorite</span>
            </HeaderCell>
          )}
          <HeaderCell isName takesRoom>
            Name
          </HeaderCell>
          <HeaderCell>Kind</HeaderCell>
          <HeaderCell>Type</HeaderCell>
          <HeaderCell>Original location</HeaderCell>
          {hasRatings && <HeaderCell>Rating</HeaderCell>}
          <HeaderCell>Archived</HeaderCell>
          <HeaderCell className={STAYS_AT_END}>Actions</HeaderCell>
        </>
      }
    >
      <tbody>
        {entries.map((entry) => (
          <ArchivedRow
            key={entryKey(entry)}
            entry={entry}
            hasRatings={hasRatings}
            work={work}
            actions={actions}
            onDelete={() => onDelete(entry)}
          />
        ))}
      </tbody>
    </Table>
  )
}

interface ArchivedRowProps extends Pick<ArchivedTableProps, 'work' | 'actions'> {
  entry: ArtifactEntry
  hasRatings: boolean
  onDelete: () => void
}

function ArchivedRow({ entry, hasRatings, work, actions, onDelete }: ArchivedRowProps) {
  const { folders } = useAppData()
  const { libraryName } = useLibraries()
  const isShared = entry.data.libraryId !== PERSONAL_LIBRARY_ID
  const key = entryKey(entry)
  const isWaiting = work.isBulkRunning || work.busyKeys.has(key)
  const { archivedAt } = entry.data

  return (
    <TableRow
      rowKey={key}
      name={entry.name}
      selection={{
        selected: work.selected.has(key),
        onToggleSelect: () => work.toggleSelected(key),
        disabled: work.isBulkRunning,
      }}
    >
      {hasRatings && (
        <TableCell>
          <FavoriteHeart
            favorite={entry.favorite}
            onToggle={() => actions.toggleFavorite(entry)}
            className={entry.favorite ? undefined : QUIET}
          />
        </TableCell>
      )}
      <NameCell title={entry.name}>
        <RowName
          icon={getEntryIcon(entry)}
          name={entry.name}
          opens={false}
          damaged={entry.data.unreadable}
        />
      </NameCell>
      <TableCell>{kindLabel(entry)}</TableCell>
      <TableCell title={entry.type}>
        {entry.type && <Badge variant="secondary">{entry.type}</Badge>}
      </TableCell>
      <TableCell title={entryLocationLabel(entry, folders)}>
        {isShared && (
          <LibraryBadge name={libraryName(entry.data.libraryId)} className="align-middle" />
        )}{' '}
        {(!isShared || entry.folderId) && entryLocationLabel(entry, folders, true)}
      </TableCell>
      {hasRatings && (
        <TableCell>
          <StarRating
            value={entry.rating}
            onChange={(rating) => actions.setRating(entry, rating)}
            className={entry.rating === null ? QUIET : undefined}
          />
        </TableCell>
      )}
      <TableCell>{archivedAt ? dateLabel(archivedAt) : '—'}</TableCell>
      <TableCell className={cn('px-1', STAYS_AT_END)}>
        <Button
          variant="ghost"
          size="row"
          disabled={isWaiting}
          onClick={() => actions.restoreOne(entry)}
        >
          Restore
        </Button>
        <Button
          variant="ghost"
          size="row"
          disabled={isWaiting}
          onClick={onDelete}
          className={QUIET}
        >
          Delete
        </Button>
      </TableCell>
    </TableRow>
  )
}

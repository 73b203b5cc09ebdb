import { Badge } from '../foundation/controls/Badge.tsx'
import { Button } from '../foundation/controls/Button.tsx'
import { dateLabel } from '../foundation/dates.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { ListCell } from '../library/browser/ListRow.tsx'
import { QUIET } from '../library/browser/quiet.ts'
import { type ArtifactEntry, entryKey } from '../library/entries/entries.ts'
import { kindLabel } from '../library/entries/entryLabels.ts'
import { folderPathLabel, folderShortLabel } from '../library/entries/folderTree.ts'
import { getEntryIcon } from '../library/entries/itemIcons.ts'
import { pageSelectionState, togglePage } from '../library/entries/selection.ts'
import { FavoriteHeart } from '../library/FavoriteHeart.tsx'
import { SelectAllCheckbox } from '../library/SelectAllCheckbox.tsx'
import { StarRating } from '../library/StarRating.tsx'
import { type TableColumn, TabTable, TabTableRow } from './TabTable.tsx'
import type { useArchiveActions } from './useArchiveActions.ts'
import type { ListWork } from './useListWork.ts'

const HEART: TableColumn = { label: 'Favorite', width: 40, isLabelHidden: true }
const RATING: TableColumn = { label: 'Rating', width: 94 }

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
  const columns: TableColumn[] = [
    ...(hasRatings ? [HEART] : []),
    { label: 'Name' },
    { label: 'Kind', width: 116 },
    { label: 'Type', width: 112 },
    { label: 'Original location', width: 128 },
    ...(hasRatings ? [RATING] : []),
    { label: 'Archived', width: 110 },
    { label: 'Actions', width: 152 },
  ]
  return (
    <TabTable
      columns={columns}
      selectAll={
        <SelectAllCheckbox
          label="Select all on this page"
          allSelected={state === 'all'}
          someSelected={state === 'some'}
          onToggle={() => work.changeSelection(togglePage(work.selected, keys))}
          disabled={work.isBulkRunning}
        />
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
    </TabTable>
  )
}

interface ArchivedRowProps extends Pick<ArchivedTableProps, 'work' | 'actions'> {
  entry: ArtifactEntry
  hasRatings: boolean
  onDelete: () => void
}

function ArchivedRow({ entry, hasRatings, work, actions, onDelete }: ArchivedRowProps) {
  const { folders } = useAppData()
  const key = entryKey(entry)
  const Icon = getEntryIcon(entry)
  const isWaiting = work.isBulkRunning || work.busyKeys.has(key)
  const { archivedAt } = entry.data

  return (
    <TabTableRow
      name={entry.name}
      selected={work.selected.has(key)}
      onToggleSelect={() => work.toggleSelected(key)}
      disabled={work.isBulkRunning}
    >
      {hasRatings && (
        <ListCell>
          <FavoriteHeart
            favorite={entry.favorite}
            onToggle={() => actions.toggleFavorite(entry)}
            className={entry.favorite ? undefined : QUIET}
          />
        </ListCell>
      )}
      <ListCell title={entry.name}>
        <span className="flex items-center gap-2 font-medium text-text">
          <Icon aria-hidden className="text-text-2" />
          <span className="truncate">{entry.name}</span>
        </span>
      </ListCell>
      <ListCell>{kindLabel(entry)}</ListCell>
      <ListCell title={entry.type}>
        {entry.type && <Badge variant="secondary">{entry.type}</Badge>}
      </ListCell>
      <ListCell title={folderPathLabel(folders, entry.folderId)}>
        {folderShortLabel(folders, entry.folderId)}
      </ListCell>
      {hasRatings && (
        <ListCell>
          <StarRating
            value={entry.rating}
            onChange={(rating) => actions.setRating(entry, rating)}
            className={entry.rating === null ? QUIET : undefined}
          />
        </ListCell>
      )}
      <ListCell>{archivedAt ? dateLabel(archivedAt) : '—'}</ListCell>
      <ListCell className="px-1">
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
      </ListCell>
    </TabTableRow>
  )
}

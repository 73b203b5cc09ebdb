import { useRef } from 'react'
import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import type { RecentlyDeletedItem } from '../../shared/schemas/deletedItems.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { dateLabel } from '../foundation/dates.ts'
import { useLinesInSight } from '../foundation/longLists/useLinesInSight.ts'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { authorOf, SOMEONE } from '../items/authors.ts'
import { LIST_ROW_HEIGHT, ListCell } from '../library/browser/ListRow.tsx'
import { pageSelectionState, togglePage } from '../library/entries/selection.ts'
import { LibraryBadge } from '../library/LibraryBadge.tsx'
import { SelectAllCheckbox } from '../library/SelectAllCheckbox.tsx'
import { type TableColumn, TabTable, TabTableRow } from './TabTable.tsx'
import { deletedKey, type useDeletedActions } from './useDeletedActions.ts'
import type { ListWork } from './useListWork.ts'

interface DeletedTableProps {
  items: readonly RecentlyDeletedItem[]
  canActOn: (item: RecentlyDeletedItem) => boolean
  work: ListWork
  actions: ReturnType<typeof useDeletedActions>
}

export function DeletedTable({ items, canActOn, work, actions }: DeletedTableProps) {
  const { hasTeamLibraries } = useLibraries()
  const run = useRef<HTMLTableSectionElement>(null)
  const { first, end } = useLinesInSight(run, items.length, LIST_ROW_HEIGHT)
  const keys = items.filter(canActOn).map(deletedKey)
  const state = pageSelectionState(work.selected, keys)
  const columns: TableColumn[] = [
    { label: 'Name' },
    { label: 'Kind', width: 80 },
    ...(hasTeamLibraries ? [{ label: 'Library', width: 150 }] : []),
    { label: 'Deleted', width: hasTeamLibraries ? 190 : 120 },
    { label: 'Restorable until', width: 130 },
    { label: 'Actions', width: keys.length < items.length ? 190 : 100 },
  ]
  return (
    <TabTable
      columns={columns}
      selectAll={
        <SelectAllCheckbox
          allSelected={state === 'all'}
          someSelected={state === 'some'}
          onToggle={() => work.changeSelection(togglePage(work.selected, keys))}
          disabled={work.isBulkRunning || keys.length === 0}
        />
      }
    >
      <tbody ref={run}>
        <tr style={{ height: first * LIST_ROW_HEIGHT }} />
        {items.slice(first, end).map((item) => (
          <DeletedRow
            key={deletedKey(item)}
            item={item}
            canAct={canActOn(item)}
            hasTeamLibraries={hasTeamLibraries}
            work={work}
            onRestore={() => actions.restoreOne(item)}
          />
        ))}
        <tr style={{ height: (items.length - end) * LIST_ROW_HEIGHT }} />
      </tbody>
    </TabTable>
  )
}

interface DeletedRowProps {
  item: RecentlyDeletedItem
  canAct: boolean
  hasTeamLibraries: boolean
  work: ListWork
  onRestore: () => void
}

function DeletedRow({ item, canAct, hasTeamLibraries, work, onRestore }: DeletedRowProps) {
  const { libraryName } = useLibraries()
  const key = deletedKey(item)
  const deleted = useDeletionLabel(item)
  return (
    <TabTableRow
      name={item.name}
      selected={canAct && work.selected.has(key)}
      onToggleSelect={() => work.toggleSelected(key)}
      lockedHint={canAct ? undefined : 'Only a library owner can pick this'}
      disabled={work.isBulkRunning}
    >
      <ListCell title={item.name} className="font-medium text-text">
        {item.name}
      </ListCell>
      <ListCell>{item.entityType === 'block' ? 'Block' : 'Prompt'}</ListCell>
      {hasTeamLibraries && (
        <ListCell>
          {item.libraryId === PERSONAL_LIBRARY_ID ? (
            libraryName(item.libraryId)
          ) : (
            <LibraryBadge name={libraryName(item.libraryId)} />
          )}
        </ListCell>
      )}
      <ListCell title={deleted}>{deleted}</ListCell>
      <ListCell>{dateLabel(item.purgeAt)}</ListCell>
      {canAct ? (
        <ListCell className="px-1">
          <Button
            variant="ghost"
            size="row"
            disabled={work.isBulkRunning || work.busyKeys.size > 0}
            onClick={onRestore}
          >
            Restore
          </Button>
        </ListCell>
      ) : (
        <ListCell className="text-text-3">Only an owner can restore</ListCell>
      )}
    </TabTableRow>
  )
}

/** The day of the deletion, and in a team who it was. */
function useDeletionLabel({ libraryId, deletedAt, deletedBy }: RecentlyDeletedItem): string {
  const { authors } = useLibraries()
  const author = authorOf(authors, libraryId, deletedBy)
  const isNamed = libraryId !== PERSONAL_LIBRARY_ID && author !== null && author !== SOMEONE
  return isNamed ? `${dateLabel(deletedAt)} by ${author.name}` : dateLabel(deletedAt)
}

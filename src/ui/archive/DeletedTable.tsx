import { useRef } from 'react'
import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import type { RecentlyDeletedItem } from '../../shared/schemas/deletedItems.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { cn } from '../foundation/controls/cn.ts'
import { dateLabel } from '../foundation/dates.ts'
import { useLinesInSight } from '../foundation/longLists/useLinesInSight.ts'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { SelectAllCheckbox } from '../foundation/table/SelectAllCheckbox.tsx'
import { HeaderCell, NameCell, STAYS_AT_END, Table, TableCell } from '../foundation/table/Table.tsx'
import { TABLE_ROW_HEIGHT, TableRow } from '../foundation/table/TableRow.tsx'
import { authorOf, SOMEONE } from '../items/authors.ts'
import { pageSelectionState, togglePage } from '../library/entries/selection.ts'
import { LibraryOf } from '../library/LibraryBadge.tsx'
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
  const { first, end } = useLinesInSight(run, items.length, TABLE_ROW_HEIGHT)
  const keys = items.filter(canActOn).map(deletedKey)
  const state = pageSelectionState(work.selected, keys)
  return (
    <Table
      selectAll={
        <SelectAllCheckbox
          allSelected={state === 'all'}
          someSelected={state === 'some'}
          onToggle={() => work.changeSelection(togglePage(work.selected, keys))}
          disabled={work.isBulkRunning || keys.length === 0}
        />
      }
      header={
        <>
          <HeaderCell isName takesRoom>
            Name
          </HeaderCell>
          <HeaderCell>Kind</HeaderCell>
          {hasTeamLibraries && <HeaderCell>Library</HeaderCell>}
          <HeaderCell>Deleted</HeaderCell>
          <HeaderCell>Restorable until</HeaderCell>
          <HeaderCell className={STAYS_AT_END}>Actions</HeaderCell>
        </>
      }
    >
      <tbody ref={run}>
        <tr aria-hidden style={{ height: first * TABLE_ROW_HEIGHT }} />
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
        <tr aria-hidden style={{ height: (items.length - end) * TABLE_ROW_HEIGHT }} />
      </tbody>
    </Table>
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
  const key = deletedKey(item)
  const deleted = useDeletionLabel(item)
  return (
    <TableRow
      rowKey={key}
      name={item.name}
      selection={{
        selected: canAct && work.selected.has(key),
        onToggleSelect: () => work.toggleSelected(key),
        disabled: work.isBulkRunning || !canAct,
        hint: canAct ? undefined : 'Only a library owner can pick this',
      }}
    >
      <NameCell title={item.name}>{item.name}</NameCell>
      <TableCell>{item.entityType === 'block' ? 'Block' : 'Prompt'}</TableCell>
      {hasTeamLibraries && (
        <TableCell>
          <LibraryOf libraryId={item.libraryId} />
        </TableCell>
      )}
      <TableCell title={deleted}>{deleted}</TableCell>
      <TableCell>{dateLabel(item.purgeAt)}</TableCell>
      {canAct ? (
        <TableCell className={cn('px-1', STAYS_AT_END)}>
          <Button
            variant="ghost"
            size="row"
            disabled={work.isBulkRunning || work.busyKeys.size > 0}
            onClick={onRestore}
          >
            Restore
          </Button>
        </TableCell>
      ) : (
        <TableCell className={cn('text-text-3', STAYS_AT_END)}>Only an owner can restore</TableCell>
      )}
    </TableRow>
  )
}

/** The day of the deletion, and in a team who it was. */
function useDeletionLabel({ libraryId, deletedAt, deletedBy }: RecentlyDeletedItem): string {
  const { authors } = useLibraries()
  const author = authorOf(authors, libraryId, deletedBy)
  const isNamed = libraryId !== PERSONAL_LIBRARY_ID && author !== null && author !== SOMEONE
  return isNamed ? `${dateLabel(deletedAt)} by ${author.name}` : dateLabel(deletedAt)
}

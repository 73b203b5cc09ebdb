import { Archive, ArchiveRestore, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../foundation/controls/Button.tsx'
import { EmptyState } from '../foundation/controls/EmptyState.tsx'
import type { Owners } from '../foundation/state/librariesOverview.ts'
import { useReloads } from '../foundation/state/useAppData.tsx'
import { useAppFilters } from '../foundation/state/useAppFilters.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { useTellReadOnly } from '../foundation/state/useTellReadOnly.ts'
import { Pagination } from '../foundation/table/Pagination.tsx'
import { ActiveMarkFilterBar } from '../library/ActiveFilterBars.tsx'
import { BulkActionBar } from '../library/BulkActionBar.tsx'
import type { BulkAction } from '../library/contracts.ts'
import { type ArtifactEntry, entryKey, idsByKind } from '../library/entries/entries.ts'
import { pageSelectionState } from '../library/entries/selection.ts'
import { usersLeft } from '../library/entries/usedBy.ts'
import { ArchivedTable } from './ArchivedTable.tsx'
import {
  deleteOneQuestion,
  deleteSelectedQuestion,
  emptyArchiveQuestion,
  errorNotice,
  type Question,
} from './archiveTexts.ts'
import { type AskedQuestion, ConfirmDialog } from './ConfirmDialog.tsx'
import { ListArea, Loading, NothingFound, TabFrame } from './TabFrame.tsx'
import { useArchiveActions } from './useArchiveActions.ts'
import type { ArchivedList } from './useArchivedList.ts'
import { useListWork } from './useListWork.ts'

interface ArchivedViewProps {
  list: ArchivedList
  filter: string
  onFilterChange: (filter: string) => void
  /** The archive is being read for the first time since the screen opened. */
  loading: boolean
  /** Why it couldn't be read; empty when it could. */
  loadProblem: string
}

export function ArchivedView({ list, loading, loadProblem, ...search }: ArchivedViewProps) {
  const { isEmpty, entries, shownEntries, pageEntries, paging, scopeKey } = list
  const work = useListWork(scopeKey)
  const actions = useArchiveActions(work)
  const [question, setQuestion] = useState<AskedQuestion | null>(null)
  const selectedEntries = shownEntries.filter((entry) => work.selected.has(entryKey(entry)))
  const notice = work.notice ?? errorNotice(loadProblem)
  const isSearching = search.filter.trim() !== ''
  const { changeFilters } = useAppFilters()
  const { ownersOf } = useLibraries()
  const tellReadOnly = useTellReadOnly()
  const { latestLists } = useReloads()

  const selectAll = () => work.changeSelection(new Set(shownEntries.map(entryKey)))
  function clearFilters() {
    search.onFilterChange('')
    changeFilters({ activeLibraryId: null, favoriteOnly: false, minRating: null })
  }
  function ask(
    leaving: readonly ArtifactEntry[],
    questionOf: (owners: Owners) => Question,
    onConfirm = () => actions.deleteAll(leaving),
  ) {
    const items = leaving.map(({ data }) => data)
    if (tellReadOnly(items)) return
    const users = usersLeft(idsByKind(leaving), latestLists())
    setQuestion({ ...questionOf(ownersOf(items)), users, onConfirm })
  }
  const askToDeleteOne = (entry: ArtifactEntry) =>
    ask(
      [entry],
      (owners) => deleteOneQuestion(entry, owners),
      () => actions.deleteOne(entry),
    )
  const askToDeleteSelected = () =>
    ask(selectedEntries, (owners) => deleteSelectedQuestion(selectedEntries.length, owners))
  const askToEmpty = () =>
    ask(entries, (owners) =>
      emptyArchiveQuestion(entries.length, entries.length - shownEntries.length, owners),
    )

  const bulkActions: BulkAction[] = [
    {
      label: 'Restore',
      icon: ArchiveRestore,
      disabled: work.isBulkRunning,
      onSelect: () => actions.restoreAll(selectedEntries),
    },
    {
      label: 'Delete',
      isDelete: true,
      icon: Trash2,
      disabled: work.isBulkRunning,
      onSelect: askToDeleteSelected,
    },
  ]

  function content() {
    if (shownEntries.length > 0) {
      return (
        <ArchivedTable
          entries={pageEntries}
          work={work}
          actions={actions}
          onDelete={askToDeleteOne}
        />
      )
    }
    if (loading) return <Loading />
    return (
      <NothingFound>
        {isSearching
          ? `Nothing archived matches “${search.filter}”.`
          : 'Nothing archived matches the current filters.'}
        <ActiveMarkFilterBar />
        <Button variant="outline" size="sm" onClick={clearFilters}>
          Clear filters
        </Button>
      </NothingFound>
    )
  }

  return (
    <>
      {isEmpty && !isSearching ? (
        <ListArea notice={notice}>{loading ? <Loading /> : <EmptyArchive />}</ListArea>
      ) : (
        <TabFrame
          {...search}
          placeholder="Search archived…"
          found={shownEntries.length}
          emptyButton={{
            label: 'Empty archive',
            disabled: work.isBulkRunning || entries.length === 0,
            onClick: askToEmpty,
          }}
          filters={shownEntries.length > 0 && <ActiveMarkFilterBar />}
          notice={notice}
          shownList={['archived', ...paging.shownList]}
          bulkBar={
            selectedEntries.length > 0 && (
              <>
                <BulkActionBar
                  count={selectedEntries.length}
                  actions={bulkActions}
                  onClear={() => work.changeSelection(new Set())}
                  clearLabel="Clear selection"
                />
                <SelectAllLine
                  pageEntries={pageEntries}
                  shownEntries={shownEntries}
                  selected={work.selected}
                  onSelectAll={selectAll}
                />
              </>
            )
          }
          onSelectAll={selectAll}
        >
          {content()}
        </TabFrame>
      )}
      <Pagination
        page={paging.page}
        pageSize={paging.pageSize}
        totalItems={shownEntries.length}
        onPageChange={paging.setPage}
        onPageSizeChange={paging.handlePageSizeChange}
      />
      <ConfirmDialog question={question} onClose={() => setQuestion(null)} />
    </>
  )
}

function EmptyArchive() {
  return (
    <EmptyState icon={<Archive aria-hidden />} title="Nothing archived">
      When you delete a block or prompt you'll be given the option to archive it instead. Archived
      items land here.
    </EmptyState>
  )
}

interface SelectAllLineProps {
  pageEntries: readonly ArtifactEntry[]
  shownEntries: readonly ArtifactEntry[]
  selected: ReadonlySet<string>
  onSelectAll: () => void
}

/** Once a whole page is selected, offers the other pages too. */
function SelectAllLine({ pageEntries, shownEntries, selected, onSelectAll }: SelectAllLineProps) {
  const isWholePage = pageSelectionState(selected, pageEntries.map(entryKey)) === 'all'
  if (!isWholePage || shownEntries.length === pageEntries.length) return null
  const isEverything = shownEntries.every((entry) => selected.has(entryKey(entry)))
  return (
    <p className="flex h-8 items-center gap-1 rounded-card border bg-raised px-3 text-text-2 shadow-menu">
      {isEverything ? (
        `All ${shownEntries.length} are selected.`
      ) : (
        <>
          All {pageEntries.length} on this page are selected.
          <Button variant="ghost" size="row" onClick={onSelectAll} className="text-accent">
            Select all {shownEntries.length}
          </Button>
        </>
      )}
    </p>
  )
}

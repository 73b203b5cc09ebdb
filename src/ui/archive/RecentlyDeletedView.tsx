import { ArchiveRestore, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { RECENTLY_DELETED_DAYS } from '../../shared/libraries.ts'
import type { RecentlyDeletedItem } from '../../shared/schemas/deletedItems.ts'
import { matchesSearch, searchedNames } from '../../shared/text/search.ts'
import { EmptyState } from '../foundation/controls/EmptyState.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { BulkActionBar } from '../library/BulkActionBar.tsx'
import { errorNotice, purgeQuestion } from './archiveTexts.ts'
import { type AskedQuestion, ConfirmDialog } from './ConfirmDialog.tsx'
import { DeletedTable } from './DeletedTable.tsx'
import { Loading, NothingFound, TabFrame } from './TabFrame.tsx'
import { deletedKey, useDeletedActions } from './useDeletedActions.ts'
import { useListWork } from './useListWork.ts'
import { useRecentlyDeleted } from './useRecentlyDeleted.ts'

interface RecentlyDeletedViewProps {
  filter: string
  onFilterChange: (filter: string) => void
}

export function RecentlyDeletedView({ filter, onFilterChange }: RecentlyDeletedViewProps) {
  const { getLibrary, hasTeamLibraries } = useLibraries()
  const deleted = useRecentlyDeleted()
  const work = useListWork(filter)
  const actions = useDeletedActions(work, deleted.reload)
  const [question, setQuestion] = useState<AskedQuestion | null>(null)

  const canActOn = ({ libraryId }: RecentlyDeletedItem) =>
    libraryId === PERSONAL_LIBRARY_ID || getLibrary(libraryId)?.role === 'owner'
  const items = deleted.items ?? []
  const shownItems = items.filter((item) => matchesSearch(filter, searchedNames(item)))
  const selectedItems = shownItems.filter(
    (item) => work.selected.has(deletedKey(item)) && canActOn(item),
  )
  const purgeableItems = items.filter(canActOn)
  const notice = work.notice ?? errorNotice(deleted.problem)

  function askToPurge(targets: readonly RecentlyDeletedItem[], isEverything: boolean) {
    // Of a library that isn't shared yet, nobody else has a copy.
    const shared = targets
      .map(({ libraryId }) => libraryId)
      .filter((id) => getLibrary(id)?.location)
    setQuestion({
      ...purgeQuestion({
        count: targets.length,
        hasTeamItems: shared.some((id) => id !== PERSONAL_LIBRARY_ID),
        hasSyncedItems: shared.includes(PERSONAL_LIBRARY_ID),
        ...(isEverything && {
          everything: {
            hidden: targets.length - shownItems.filter(canActOn).length,
            kept: items.length - targets.length,
          },
        }),
      }),
      onConfirm: () => actions.purge(targets),
    })
  }

  function content() {
    if (deleted.items === null) return !notice && <Loading />
    if (shownItems.length > 0) {
      return <DeletedTable items={shownItems} canActOn={canActOn} work={work} actions={actions} />
    }
    return filter.trim() === '' ? (
      <EmptyState icon={<Trash2 aria-hidden />} title="Nothing deleted recently" />
    ) : (
      <NothingFound>Nothing deleted matches “{filter}”.</NothingFound>
    )
  }

  return (
    <>
      <TabFrame
        filter={filter}
        onFilterChange={onFilterChange}
        placeholder="Search recently deleted…"
        found={shownItems.length}
        emptyButton={
          items.length > 0
            ? {
                label: 'Empty Recently deleted',
                disabled: work.isBulkRunning || purgeableItems.length === 0,
                onClick: () => askToPurge(purgeableItems, true),
              }
            : undefined
        }
        line={`Deleted blocks and prompts stay here for ${RECENTLY_DELETED_DAYS} days, then they’re gone for good.${hasTeamLibraries ? ' In a team library, only a library owner can restore them.' : ''}`}
        notice={notice}
        shownList={['deleted', filter]}
        bulkBar={
          selectedItems.length > 0 && (
            <BulkActionBar
              count={selectedItems.length}
              actions={[
                {
                  label: 'Restore',
                  icon: ArchiveRestore,
                  disabled: work.isBulkRunning,
                  onSelect: () => actions.restoreAll(selectedItems),
                },
                {
                  label: 'Delete forever',
                  isDelete: true,
                  icon: Trash2,
                  disabled: work.isBulkRunning,
                  onSelect: () => askToPurge(selectedItems, false),
                },
              ]}
              onClear={() => work.changeSelection(new Set())}
              clearLabel="Clear selection"
            />
          )
        }
        onSelectAll={() =>
          work.changeSelection(new Set(shownItems.filter(canActOn).map(deletedKey)))
        }
      >
        {content()}
      </TabFrame>
      <ConfirmDialog question={question} onClose={() => setQuestion(null)} />
    </>
  )
}

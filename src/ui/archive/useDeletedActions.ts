import type { RecentlyDeletedItem } from '../../shared/schemas/deletedItems.ts'
import { announce } from '../foundation/announce.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { selectionKey } from '../library/entries/selection.ts'
import { purgeNotice, restoredNotice } from './archiveTexts.ts'
import { purgeDeleted } from './purgeDeleted.ts'
import type { ListWork } from './useListWork.ts'

export function deletedKey({ entityType, id }: Pick<RecentlyDeletedItem, 'entityType' | 'id'>) {
  return selectionKey(entityType, id)
}

/** What can be done with recently deleted items; `reload` reads their list again. */
export function useDeletedActions(work: ListWork, reload: () => Promise<void>) {
  const { reloadBlocks, reloadPrompts, reloadArchived } = useAppData()

  // An item may come back into the archive, and a prompt brings its own blocks.
  const reloadAll = () => Promise.all([reload(), reloadBlocks(), reloadPrompts(), reloadArchived()])

  return {
    restoreOne: (item: RecentlyDeletedItem) =>
      work.runForOne(deletedKey(item), async () => {
        // It is restored also when the lists can't be read again now, and refused when it has gone.
        await apiClient.recentlyDeleted
          .restore(item.entityType, item.id)
          .finally(() => reloadAll().catch(() => {}))
        announce('Restored')
      }),
    restoreAll: (items: readonly RecentlyDeletedItem[]) =>
      work.changeAll({
        items,
        refOf: ({ entityType, id }) => ({ entityType, id }),
        change: { type: 'undelete' },
        verb: 'restore',
        reload: reloadAll,
        notice: restoredNotice,
      }),
    purge: (items: readonly RecentlyDeletedItem[]) =>
      work.runBulkWork(async () => {
        // What is gone before a failure is gone.
        const result = await purgeDeleted(items).finally(reload)
        work.setSelected(new Set(result.skipped.map(deletedKey)))
        return purgeNotice(result)
      }),
  }
}

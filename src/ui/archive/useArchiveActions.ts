import { announce } from '../foundation/announce.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { ApiError } from '../foundation/api/request.ts'
import { changeItems } from '../foundation/changeItems.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { type ArtifactEntry, entryKey, entryRef } from '../library/entries/entries.ts'
import { toggleFavorite } from '../library/entries/toggleFavorite.ts'
import { deletedNotice, restoredNotice } from './archiveTexts.ts'
import type { ListWork } from './useListWork.ts'

const DELETE_ARCHIVED = { type: 'delete', onlyArchived: true } as const

/** What can be done with archived items. */
export function useArchiveActions(work: ListWork) {
  const { reloadBlocks, reloadPrompts, reloadArchived } = useAppData()

  async function reloadAfterRestore(restored: readonly ArtifactEntry[]) {
    const isRestored = (kind: ArtifactEntry['kind']) => restored.some((it) => it.kind === kind)
    await Promise.all([
      isRestored('block') && reloadBlocks(),
      isRestored('prompt') && reloadPrompts(),
      reloadArchived(),
    ])
  }
  function mark(
    { kind, id }: ArtifactEntry,
    patch: { favorite: boolean } | { rating: number | null },
  ) {
    return work.attempt(async () => {
      await apiClient[`${kind}s`].update(id, patch)
      await reloadArchived()
      return null
    })
  }

  return {
    restoreOne: (entry: ArtifactEntry) =>
      work.runForOne(entryKey(entry), async () => {
        await apiClient[`${entry.kind}s`].restore(entry.id)
        announce('Restored')
        // It is restored, also when the lists can't be read again now.
        await reloadAfterRestore([entry]).catch(() => {})
      }),
    restoreAll: (entries: readonly ArtifactEntry[]) =>
      work.changeAll({
        items: entries,
        refOf: entryRef,
        change: { type: 'unarchive' },
        verb: 'restore',
        reload: reloadAfterRestore,
        notice: restoredNotice,
      }),
    /** Its failure is for the caller to show. */
    async deleteOne(entry: ArtifactEntry) {
      work.clearNotice()
      const { failed } = await changeItems([entry], entryRef, DELETE_ARCHIVED)
      await reloadArchived().catch(() => {})
      if (failed[0]) throw new ApiError(failed[0].message)
      announce('Deleted')
    },
    deleteAll: (entries: readonly ArtifactEntry[]) =>
      work.changeAll({
        items: entries,
        refOf: entryRef,
        change: DELETE_ARCHIVED,
        verb: 'delete',
        reload: reloadArchived,
        notice: deletedNotice,
      }),
    toggleFavorite: (entry: ArtifactEntry) =>
      toggleFavorite(entry, (favorite) => mark(entry, { favorite })),
    setRating: (entry: ArtifactEntry, rating: number | null) => mark(entry, { rating }),
  }
}

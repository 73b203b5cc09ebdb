import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { announce } from '../../foundation/announce.ts'
import { ApiError } from '../../foundation/api/request.ts'
import { changeItems } from '../../foundation/changeItems.ts'
import { useReloads } from '../../foundation/state/useAppData.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useTellReadOnly } from '../../foundation/state/useTellReadOnly.ts'
import { type ArtifactEntry, entryRef, idsByKind } from '../entries/entries.ts'
import { refusalMessage } from '../entries/selection.ts'
import { usersLeft } from '../entries/usedBy.ts'
import { useDeleteOrArchiveDialog } from './useDeleteOrArchiveDialog.tsx'

/** Asks about blocks and prompts of a list, then archives or deletes them. */
export function useRemoveEntries() {
  const { reloadBlocks, reloadPrompts, reloadArchived, latestLists } = useReloads()
  const { teamLibraryNameFor } = useLibraries()
  const tellReadOnly = useTellReadOnly()
  const { request, element } = useDeleteOrArchiveDialog()

  async function removeEntries(entries: readonly ArtifactEntry[], onRemoved = () => {}) {
    const [entry] = entries
    if (!entry || tellReadOnly(entries.map(({ data }) => data))) return
    let rest = entries
    const remove = (type: 'archive' | 'delete') => async () => {
      const { failed } = await changeItems(rest, entryRef, { type })
      // What is removed stays so; another try is only for the rest.
      rest = failed.map(({ item }) => item)
      await Promise.all([reloadBlocks(), reloadPrompts()]).catch(() => {})
      if (failed.length > 0) throw new ApiError(refusalMessage(failed, entries.length))
      announce(type === 'archive' ? 'Archived' : 'Deleted')
      onRemoved()
    }

    const isOneKind = entries.every(({ kind }) => kind === entry.kind)
    // The archived prompts may not have been read yet.
    await reloadArchived().catch(() => {})
    request({
      itemName: entry.name,
      itemKind: isOneKind ? entry.kind : 'item',
      count: entries.length,
      ...usersLeft(idsByKind(entries), latestLists()),
      teamLibraryName: teamLibraryNameFor(entries.map(({ data }) => data.libraryId)),
      teamCount: entries.filter(({ data }) => data.libraryId !== PERSONAL_LIBRARY_ID).length,
      onArchive: remove('archive'),
      onDelete: remove('delete'),
    })
  }
  return { removeEntries, removeDialog: element }
}

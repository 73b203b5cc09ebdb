import { apiClient } from '../../foundation/api/apiClient.ts'
import { ApiError } from '../../foundation/api/request.ts'
import { runBulk } from '../../foundation/runBulk.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import type { ArtifactEntry } from '../entries/entries.ts'
import { promptsReferencingBlock, setsUsingPrompts } from '../entries/usedBy.ts'
import { useDeleteOrArchiveDialog } from './useDeleteOrArchiveDialog.tsx'

/** Asks about blocks and prompts of a list, then archives or deletes them. */
export function useRemoveEntries() {
  const { prompts, reloadBlocks, reloadPrompts } = useAppData()
  const { teamLibraryNameFor } = useLibraries()
  const { request, element } = useDeleteOrArchiveDialog()

  function removeEntries(entries: readonly ArtifactEntry[], onRemoved = () => {}) {
    const [entry] = entries
    if (!entry) return
    let rest = entries
    const remove = (how: 'archive' | 'delete') => async () => {
      const { failed } = await runBulk(rest, ({ kind, id }) => apiClient[`${kind}s`][how](id))
      // What is removed stays so; another try is only for the rest.
      rest = failed.map(({ item }) => item)
      await Promise.all([reloadBlocks(), reloadPrompts()]).catch(() => {})
      if (failed[0]) throw new ApiError(failed[0].message)
      onRemoved()
    }

    const isOneKind = entries.every(({ kind }) => kind === entry.kind)
    const idsOf = (kind: ArtifactEntry['kind']) =>
      entries.filter((it) => it.kind === kind).map(({ id }) => id)
    const users = new Set(idsOf('block').flatMap((id) => promptsReferencingBlock(id, prompts)))
    request({
      itemName: entry.name,
      itemKind: isOneKind ? entry.kind : 'item',
      count: entries.length,
      usedByPrompts: [...users].map(({ name }) => name),
      usedBySets: setsUsingPrompts(idsOf('prompt'), prompts),
      teamLibraryName: teamLibraryNameFor(entries.map(({ data }) => data.libraryId)),
      onArchive: remove('archive'),
      onDelete: remove('delete'),
    })
  }
  return { removeEntries, removeDialog: element }
}

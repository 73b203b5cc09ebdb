import { useState } from 'react'
import type { EntityType } from '../../../shared/items.ts'
import { counted } from '../../../shared/text/counted.ts'
import { readsTheSame } from '../../../shared/text/readingKey.ts'
import { announce } from '../../foundation/announce.ts'
import { ApiError } from '../../foundation/api/request.ts'
import { changeItems } from '../../foundation/changeItems.ts'
import { QuestionDialog } from '../../foundation/controls/QuestionDialog.tsx'
import { nameInText } from '../../foundation/nameInText.ts'
import type { LibraryLists } from '../../foundation/state/libraryLists.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useLastShown } from '../../foundation/useLastShown.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import { type ArtifactEntry, entryRef, toEntries } from '../../library/entries/entries.ts'
import { refusalMessage } from '../../library/entries/selection.ts'

interface DeleteTagDialogProps {
  /** Null while nothing is asked. */
  tag: string | null
  onClose: () => void
}

/** Archived ones, too; of one library, or with null of all. */
export function entriesWithTag(
  tag: string,
  lists: LibraryLists,
  libraryId: string | null,
): ArtifactEntry[] {
  return toEntries(
    [...lists.blocks, ...lists.archivedBlocks],
    [...lists.prompts, ...lists.archivedPrompts],
  ).filter(
    ({ tags, data }) =>
      tags.some((it) => readsTheSame(it, tag)) &&
      (libraryId === null || data.libraryId === libraryId),
  )
}

/** Takes a tag off everything that carries it: then there is no such tag any more. */
export function DeleteTagDialog({ tag, onClose }: DeleteTagDialogProps) {
  const { shown, round } = useLastShown(tag)
  if (shown === null) return null
  return <Question key={round} tag={shown} open={tag !== null} onClose={onClose} />
}

function Question({ tag, open, onClose }: { tag: string; open: boolean; onClose: () => void }) {
  const lists = useAppData()
  const { activeLibraryId, handleRemoveTag } = useAppFilters()
  const { libraryName, ownersOf } = useLibraries()
  const { run, running, problem } = useRequest()
  // The question is about what has the tag when it is asked: what gets it later keeps it. Where the
  // sidebar shows one library, the others keep theirs.
  const [tagged] = useState(() => entriesWithTag(tag, lists, activeLibraryId))
  const countOf = (kind: EntityType) => tagged.filter((it) => it.kind === kind).length
  const { team, shares } = ownersOf(tagged.map(({ data }) => data))

  async function deleteTag() {
    const { failed } = await changeItems(tagged, entryRef, { type: 'removeTag', tag })
    await Promise.all([lists.reloadBlocks(), lists.reloadPrompts(), lists.reloadArchived()]).catch(
      () => {},
    )
    if (failed.length > 0) throw new ApiError(refusalMessage(failed, tagged.length))
    announce('Deleted')
    handleRemoveTag(tag)
    onClose()
  }

  function whoLoses() {
    if (team) return `Everyone in ${team} loses it. `
    return shares && `These are ${shares}: in a team’s library, everyone loses it. `
  }

  return (
    <QuestionDialog
      open={open}
      title={`Delete tag "${nameInText(tag)}"?`}
      onCancel={() => running || onClose()}
      confirmLabel="Delete Permanently"
      onConfirm={() => run(deleteTag)}
      busy={running}
      problem={problem}
    >
      This will remove the tag from {counted(tagged.length, 'item')} (
      {counted(countOf('block'), 'block')}, {counted(countOf('prompt'), 'prompt')})
      {activeLibraryId !== null && ` in ${libraryName(activeLibraryId)}`}. {whoLoses()}This can't be
      undone.
    </QuestionDialog>
  )
}

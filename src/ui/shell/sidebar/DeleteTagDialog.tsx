import type { EntityType } from '../../../shared/items.ts'
import { counted } from '../../../shared/text/counted.ts'
import { announce } from '../../foundation/announce.ts'
import { ApiError } from '../../foundation/api/request.ts'
import { changeItems } from '../../foundation/changeItems.ts'
import { QuestionDialog } from '../../foundation/controls/QuestionDialog.tsx'
import { nameInText } from '../../foundation/nameInText.ts'
import { useReloads } from '../../foundation/state/useAppData.tsx'
import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useLastShown } from '../../foundation/useLastShown.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import { type ArtifactEntry, entryRef } from '../../library/entries/entries.ts'
import { refusalMessage } from '../../library/entries/selection.ts'

/** A tag, and what has it when the question is asked: what gets it later keeps it. */
export interface TagDeletion {
  tag: string
  tagged: readonly ArtifactEntry[]
}

interface DeleteTagDialogProps {
  /** Null while nothing is asked. */
  deletion: TagDeletion | null
  onClose: () => void
}

/** Takes a tag off everything that carries it: then there is no such tag any more. */
export function DeleteTagDialog({ deletion, onClose }: DeleteTagDialogProps) {
  const { shown, round } = useLastShown(deletion)
  if (shown === null) return null
  return <Question key={round} {...shown} open={deletion !== null} onClose={onClose} />
}

interface QuestionProps extends TagDeletion {
  open: boolean
  onClose: () => void
}

function Question({ tag, tagged, open, onClose }: QuestionProps) {
  const { reloadBlocks, reloadPrompts, reloadArchived } = useReloads()
  const { activeLibraryId, handleRemoveTag } = useAppFilters()
  const { libraryName, ownersOf } = useLibraries()
  const { run, running, problem } = useRequest()
  const countOf = (kind: EntityType) => tagged.filter((it) => it.kind === kind).length
  const { team, shares } = ownersOf(tagged.map(({ data }) => data))

  async function deleteTag() {
    const { failed } = await changeItems(tagged, entryRef, { type: 'removeTag', tag })
    await Promise.all([reloadBlocks(), reloadPrompts(), reloadArchived()]).catch(() => {})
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

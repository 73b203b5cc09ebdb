import { useState } from 'react'
import { counted } from '../../../shared/text/counted.ts'
import { ApiError } from '../../foundation/api/request.ts'
import { changeItems } from '../../foundation/changeItems.ts'
import { QuestionDialog } from '../../foundation/controls/QuestionDialog.tsx'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'
import { useLastShown } from '../../foundation/useLastShown.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import { entryRef, toEntries } from '../../library/entries/entries.ts'
import { refusalMessage } from '../../library/entries/selection.ts'
import { tagUsage } from '../../library/entries/tags.ts'

interface DeleteTagDialogProps {
  /** Null while nothing is asked. */
  tag: string | null
  onClose: () => void
}

/** Takes a tag off everything that carries it: then there is no such tag any more. */
export function DeleteTagDialog({ tag, onClose }: DeleteTagDialogProps) {
  const { shown, round } = useLastShown(tag)
  if (shown === null) return null
  return <Question key={round} tag={shown} open={tag !== null} onClose={onClose} />
}

function Question({ tag, open, onClose }: { tag: string; open: boolean; onClose: () => void }) {
  const lists = useAppData()
  const { handleRemoveTag } = useAppFilters()
  const { run, running, problem } = useRequest()
  const blocks = [...lists.blocks, ...lists.archivedBlocks]
  const prompts = [...lists.prompts, ...lists.archivedPrompts]
  // The question is about what has the tag when it is asked: what gets it later keeps it.
  const [usage] = useState(() => tagUsage(tag, blocks, prompts))
  const [tagged] = useState(() =>
    toEntries(blocks, prompts).filter(({ tags }) => tags.includes(tag)),
  )

  async function deleteTag() {
    const { failed } = await changeItems(tagged, entryRef, { type: 'removeTag', tag })
    await Promise.all([lists.reloadBlocks(), lists.reloadPrompts(), lists.reloadArchived()]).catch(
      () => {},
    )
    if (failed.length > 0) throw new ApiError(refusalMessage(failed, tagged.length))
    handleRemoveTag(tag)
    onClose()
  }

  return (
    <QuestionDialog
      open={open}
      title={`Delete tag "${tag}"?`}
      onCancel={() => running || onClose()}
      confirmLabel="Delete Permanently"
      onConfirm={() => run(deleteTag)}
      busy={running}
      problem={problem}
    >
      This will remove the tag from {counted(usage.blocks + usage.prompts, 'item')} (
      {counted(usage.blocks, 'block')}, {counted(usage.prompts, 'prompt')}). This can't be undone.
    </QuestionDialog>
  )
}

import { type Ref, useImperativeHandle, useReducer } from 'react'
import type { Block } from '../../shared/items.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { guardDrafts } from '../foundation/draftGuards.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { useRequest } from '../foundation/useRequest.ts'
import { tagsToSave } from '../items/editTags.ts'
import { ExpectedOutputSection } from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import { useLeaveGuard } from '../items/useLeaveGuard.tsx'
import type { DetailPaneHandle } from '../library/contracts.ts'
import { BlockForm } from './BlockForm.tsx'
import { changeDraft, differsFromBlock, isReadyToSave } from './blockDraft.ts'

interface BlockEditFormProps {
  ref: Ref<DetailPaneHandle>
  /** As it is stored now, which may change while it is edited. */
  block: Block
  /** It is saved, or the edits are dropped. */
  onDone: () => void
}

export function BlockEditForm({ ref, block, onDone }: BlockEditFormProps) {
  const { reloadBlocks } = useAppData()
  const hasTags = useFeature('tags')
  const [draft, change] = useReducer(changeDraft, block, ({ name, content, type, tags }) => ({
    name,
    content,
    type,
    tags,
  }))
  const { run, running, problem } = useRequest()
  const { guardNavigation, leaveQuestion } = useLeaveGuard(differsFromBlock(draft, block), {
    title: 'Discard your changes?',
    text: "You'll lose the edits you've made to this block. Keep editing to go back and save.",
    discardLabel: 'Discard Changes',
  })

  function save() {
    if (running || !isReadyToSave(draft)) return
    const saveAndClose = async () => {
      const { name, content, type, tags } = draft
      await apiClient.blocks.update(block.id, {
        name: name.trim(),
        content,
        type,
        tags: tagsToSave(hasTags, block.tags, tags),
      })
      // It is saved, also when the lists can't be read again now.
      await reloadBlocks().catch(() => {})
      onDone()
    }
    guardDrafts(() => run(saveAndClose))
  }
  // While it is being saved, it can't be cancelled.
  const cancel = () => running || guardDrafts(onDone)
  useImperativeHandle(ref, () => ({ guardNavigation, save, cancelEdit: cancel, copy() {} }))

  return (
    <>
      <BlockForm
        draft={draft}
        onChange={change}
        libraryId={block.libraryId}
        namePlaceholder="Block name"
        focus="text"
        saving={running}
        problem={problem}
        onSave={save}
        onCancel={cancel}
        dock={<ExpectedOutputSection entityType="block" entityId={block.id} />}
      />
      {leaveQuestion}
    </>
  )
}

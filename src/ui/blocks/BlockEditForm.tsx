import { useReducer } from 'react'
import type { Block } from '../../shared/items.ts'
import { useAcceptedRun } from '../assist/rewrite/useAcceptedRun.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useScreenHandle } from '../foundation/state/useScreen.ts'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { useLeaveGuard } from '../foundation/useLeaveGuard.ts'
import { tagsToSave } from '../items/editTags.ts'
import { ExpectedOutputSection } from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import { useItemSave } from '../items/form/useItemSave.ts'
import { BlockForm } from './BlockForm.tsx'
import { changeDraft, differsFromBlock, isReadyToSave } from './blockDraft.ts'

interface BlockEditFormProps {
  /** As it is stored now, which may change while it is edited. */
  block: Block
  /** It is saved, or the edits are dropped. */
  onDone: () => void
}

export function BlockEditForm({ block, onDone }: BlockEditFormProps) {
  const { reloadBlocks } = useAppData()
  const hasTags = useFeature('tags')
  const [draft, change] = useReducer(changeDraft, block, ({ name, content, type, tags }) => ({
    name,
    content,
    type,
    tags,
  }))
  const guard = useLeaveGuard(differsFromBlock(draft, block), {
    title: 'Discard your changes?',
    text: "You'll lose the edits you've made to this block. Keep editing to go back and save.",
    discardLabel: 'Discard Changes',
  })
  const { save, saving, problem } = useItemSave(guard)
  const acceptedRun = useAcceptedRun('block', block.id)

  function saveBlock() {
    if (!isReadyToSave(draft)) return
    const { name, content, type, tags } = draft
    save({
      send: () =>
        apiClient.blocks.update(
          block.id,
          { name: name.trim(), content, type, tags: tagsToSave(hasTags, block.tags, tags) },
          acceptedRun.forSave(),
        ),
      reload: reloadBlocks,
      word: 'block',
      finish: onDone,
    })
  }
  // While it is being saved, it can't be cancelled.
  const cancel = () => saving || guard.guardOthers(onDone)
  useScreenHandle({ save: saveBlock, cancelEdit: cancel })

  return (
    <BlockForm
      draft={draft}
      onChange={change}
      libraryId={block.libraryId}
      namePlaceholder="Block name"
      focus="text"
      saving={saving}
      problem={problem}
      onSave={saveBlock}
      onCancel={cancel}
      noteFocus={guard.noteFocus}
      assist={{
        target: 'block',
        itemId: block.id,
        name: draft.name,
        blockType: draft.type,
        onAccept: acceptedRun.remember,
      }}
      dock={<ExpectedOutputSection entityType="block" entityId={block.id} />}
    />
  )
}

import type { ListedBlock, SavedBlock } from '../../shared/items.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { ExpectedOutputSection } from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import { blockFieldsOf, blockFieldsToSave } from '../items/form/blockFields.ts'
import { editKey, useEditForm } from '../items/form/useEditForm.ts'
import { useEdits } from '../items/form/useEdits.ts'
import { BlockForm } from './BlockForm.tsx'
import { isReadyToSave } from './blockDraft.ts'

interface BlockEditFormProps {
  block: ListedBlock
  /** It is saved, or the edits are dropped. */
  onDone: () => void
}

export function BlockEditForm({ block, onDone }: BlockEditFormProps) {
  const { blocks, reloadBlocks } = useAppData()
  const { draft, began, hasEdits, held, change, toSave } = useEdits({
    opened: block,
    formKey: editKey('block', block.id),
    items: blocks,
    reload: reloadBlocks,
    draftOf: blockFieldsOf,
  })
  const { form, onAccept } = useEditForm<SavedBlock>({
    kind: 'block',
    id: block.id,
    name: block.name,
    held,
    hasEdits,
    canSave: isReadyToSave(draft),
    send: (aiRunId) => apiClient.blocks.update(block.id, toSave(blockFieldsToSave), aiRunId),
    reload: reloadBlocks,
    onDone,
  })

  return (
    <BlockForm
      {...form}
      followsText={draft.content === began.content}
      draft={draft}
      onChange={change}
      libraryId={block.libraryId}
      namePlaceholder="Block name"
      focus="text"
      assist={{
        target: 'block',
        itemId: block.id,
        name: draft.name,
        blockType: draft.type,
        onAccept,
      }}
      dock={<ExpectedOutputSection entityType="block" item={block} />}
    />
  )
}

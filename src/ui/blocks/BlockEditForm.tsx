import type { Block } from '../../shared/items.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { ExpectedOutputSection } from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import { useEditForm } from '../items/form/useEditForm.ts'
import { useEdits } from '../items/form/useEdits.ts'
import { BlockForm } from './BlockForm.tsx'
import { type BlockDraft, differsFromBlock, isReadyToSave } from './blockDraft.ts'

interface BlockEditFormProps {
  /** As it is stored now, which may change while it is edited. */
  block: Block
  /** It is saved, or the edits are dropped. */
  onDone: () => void
}

export function BlockEditForm({ block, onDone }: BlockEditFormProps) {
  const { reloadBlocks } = useAppData()
  const { name, content, type, tags } = block
  const { draft, edits, change, wouldReplace } = useEdits<BlockDraft>({ name, content, type, tags })
  const { form, onAccept } = useEditForm({
    kind: 'block',
    id: block.id,
    hasEdits: differsFromBlock(draft, block),
    canSave: isReadyToSave(draft),
    send: (aiRunId) =>
      apiClient.blocks.update(
        block.id,
        { ...edits, name: edits.name?.trim(), tags: edits.tags && [...edits.tags] },
        aiRunId,
      ),
    reload: reloadBlocks,
    onDone,
  })

  return (
    <BlockForm
      {...form}
      followsText={edits.content === undefined}
      replaces={wouldReplace('content')}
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
      dock={<ExpectedOutputSection entityType="block" entityId={block.id} />}
    />
  )
}

import type { SavedBlock } from '../../shared/items.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { HeldExpectedOutputSection } from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import { blockFieldsToSave } from '../items/form/blockFields.ts'
import { SavedInPart } from '../items/form/SavedInPart.tsx'
import { newKey, useCreateForm } from '../items/form/useCreateForm.ts'
import { useDraft } from '../items/form/useDraft.ts'
import { BlockForm } from './BlockForm.tsx'
import { type BlockDraft, isReadyToSave, isStarted } from './blockDraft.ts'

interface BlockCreateFormProps {
  onCreated: (block: SavedBlock) => void
  onCancelled: () => void
}

export function BlockCreateForm({ onCreated, onCancelled }: BlockCreateFormProps) {
  const { config, reloadBlocks } = useAppData()
  const [typed, change] = useDraft<BlockDraft>(newKey('block'), () => ({
    name: '',
    content: '',
    type: '',
    tags: [],
  }))
  const draft = { ...typed, type: typed.type || (config.blockTypes[0] ?? '') }
  const { name, type } = draft
  const { form, heldOutputs, onAccept, warning } = useCreateForm({
    kind: 'block',
    draft: typed,
    isStarted: isStarted(draft),
    canSave: isReadyToSave(draft),
    send: ({ libraryId, folderId }, aiRunId) =>
      apiClient.blocks.create({ ...blockFieldsToSave(draft), folderId }, libraryId, aiRunId),
    reload: reloadBlocks,
    onCreated,
    onCancelled,
  })

  if (warning) return <SavedInPart warning={warning} onContinue={form.onCancel} />
  return (
    <BlockForm
      {...form}
      draft={draft}
      onChange={change}
      namePlaceholder="New block name…"
      focus="name"
      assist={{ target: 'block', name, blockType: type, onAccept }}
      dock={<HeldExpectedOutputSection held={heldOutputs} />}
    />
  )
}

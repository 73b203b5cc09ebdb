import type { SavedBlock } from '../../shared/items.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useAppFilters } from '../foundation/state/useAppFilters.tsx'
import { HeldExpectedOutputSection } from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import { SavedInPart } from '../items/form/SavedInPart.tsx'
import { useCreateForm } from '../items/form/useCreateForm.ts'
import { useDraft } from '../items/form/useDraft.ts'
import { useItemLibrary } from '../items/text/useItemLibrary.ts'
import { BlockForm } from './BlockForm.tsx'
import { type BlockDraft, isReadyToSave, isStarted } from './blockDraft.ts'

interface BlockCreateFormProps {
  onCreated: (block: SavedBlock) => void
  onCancelled: () => void
}

export function BlockCreateForm({ onCreated, onCancelled }: BlockCreateFormProps) {
  const { config, reloadBlocks } = useAppData()
  const { activeFolderId } = useAppFilters()
  const [typed, change] = useDraft<BlockDraft>(() => ({
    name: '',
    content: '',
    type: '',
    tags: [],
    folderId: activeFolderId,
  }))
  const draft = { ...typed, type: typed.type || (config.blockTypes[0] ?? '') }
  const { name, tags, type, folderId } = draft
  const libraryId = useItemLibrary(null, folderId)
  const { form, heldOutputs, onAccept, warning } = useCreateForm({
    kind: 'block',
    isStarted: isStarted(draft),
    canSave: isReadyToSave(draft),
    send: (aiRunId) =>
      apiClient.blocks.create({ ...draft, name: name.trim(), tags: [...tags] }, aiRunId),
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
      libraryId={libraryId}
      namePlaceholder="New block name…"
      focus="name"
      assist={{ target: 'block', name, blockType: type, onAccept }}
      dock={<HeldExpectedOutputSection held={heldOutputs} />}
    />
  )
}

import { useReducer, useState } from 'react'
import type { SavedBlock } from '../../shared/items.ts'
import { useAcceptedRun } from '../assist/rewrite/useAcceptedRun.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useAppFilters } from '../foundation/state/useAppFilters.tsx'
import { useScreenHandle } from '../foundation/state/useScreen.ts'
import { useLeaveGuard } from '../foundation/useLeaveGuard.ts'
import { HeldExpectedOutputSection } from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import { useHeldExpectedOutputs } from '../items/expectedOutputs/useHeldExpectedOutputs.ts'
import { SavedInPart } from '../items/form/SavedInPart.tsx'
import { useItemSave } from '../items/form/useItemSave.ts'
import { useItemLibrary } from '../items/text/useItemLibrary.ts'
import { BlockForm } from './BlockForm.tsx'
import { changeDraft, isReadyToSave, isStarted } from './blockDraft.ts'

interface BlockCreateFormProps {
  onCreated: (block: SavedBlock) => void
  onCancelled: () => void
}

export function BlockCreateForm({ onCreated, onCancelled }: BlockCreateFormProps) {
  const { config, reloadBlocks } = useAppData()
  const { activeFolderId } = useAppFilters()
  const [typed, change] = useReducer(changeDraft, {
    name: '',
    content: '',
    type: '',
    tags: [],
    folderId: activeFolderId,
  })
  const heldOutputs = useHeldExpectedOutputs('block')
  /** The block is there, but not all that was to go with it. */
  const [incomplete, setIncomplete] = useState<{ block: SavedBlock; warning: string } | null>(null)

  const draft = { ...typed, type: typed.type || (config.blockTypes[0] ?? '') }
  const libraryId = useItemLibrary(null, draft.folderId)
  const guard = useLeaveGuard(!incomplete && (isStarted(draft) || heldOutputs.entries.length > 0), {
    title: 'Discard your new block?',
    text: "You'll lose the draft you've started. Keep editing to go back and save.",
    discardLabel: 'Discard Draft',
  })
  const { save, saving, problem } = useItemSave(guard)
  const acceptedRun = useAcceptedRun('block', null)

  function saveBlock() {
    if (incomplete || !isReadyToSave(draft)) return
    save({
      send: () =>
        apiClient.blocks.create(
          { ...draft, name: draft.name.trim(), tags: [...draft.tags] },
          acceptedRun.forSave(),
        ),
      reload: reloadBlocks,
      held: heldOutputs,
      word: 'block',
      finish: (block, warning) => (warning ? setIncomplete({ block, warning }) : onCreated(block)),
    })
  }
  const leave = incomplete ? () => onCreated(incomplete.block) : onCancelled
  useScreenHandle({ save: saveBlock, cancelEdit: leave })

  if (incomplete) return <SavedInPart warning={incomplete.warning} onContinue={leave} />
  return (
    <BlockForm
      draft={draft}
      onChange={change}
      libraryId={libraryId}
      namePlaceholder="New block name…"
      focus="name"
      saving={saving}
      problem={problem}
      onSave={saveBlock}
      onCancel={leave}
      noteFocus={guard.noteFocus}
      assist={{
        target: 'block',
        name: draft.name,
        blockType: draft.type,
        onAccept: acceptedRun.remember,
      }}
      dock={<HeldExpectedOutputSection held={heldOutputs} />}
    />
  )
}

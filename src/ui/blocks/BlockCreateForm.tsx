import { type Ref, useImperativeHandle, useReducer, useState } from 'react'
import { type Block, PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { guardDrafts } from '../foundation/draftGuards.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useAppFilters } from '../foundation/state/useAppFilters.tsx'
import { useRequest } from '../foundation/useRequest.ts'
import { formatHeldSaveFailureMessage } from '../items/expectedOutputs/displayEntries.ts'
import { HeldExpectedOutputSection } from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import { useHeldExpectedOutputs } from '../items/expectedOutputs/useHeldExpectedOutputs.ts'
import { useLeaveGuard } from '../items/useLeaveGuard.tsx'
import type { DetailPaneHandle } from '../library/contracts.ts'
import { BlockForm } from './BlockForm.tsx'
import { changeDraft, isReadyToSave, isStarted } from './blockDraft.ts'

interface BlockCreateFormProps {
  ref: Ref<DetailPaneHandle>
  onCreated: (block: Block) => void
  onCancelled: () => void
}

export function BlockCreateForm({ ref, onCreated, onCancelled }: BlockCreateFormProps) {
  const { config, folders, reloadBlocks } = useAppData()
  const { activeFolderId, activeLibraryId } = useAppFilters()
  const [typed, change] = useReducer(changeDraft, {
    name: '',
    content: '',
    type: '',
    tags: [],
    folderId: activeFolderId,
  })
  const heldOutputs = useHeldExpectedOutputs('block')
  const { run, running, problem } = useRequest()
  /** The block is there, but not all that was to go with it. */
  const [incomplete, setIncomplete] = useState<{ block: Block; warning: string } | null>(null)

  const draft = { ...typed, type: typed.type || (config.blockTypes[0] ?? '') }
  const folder = folders.find(({ id }) => id === draft.folderId)
  const isDirty = !incomplete && (isStarted(draft) || heldOutputs.entries.length > 0)
  const { guardNavigation, leaveQuestion } = useLeaveGuard(isDirty, {
    title: 'Discard your new block?',
    text: "You'll lose the draft you've started. Keep editing to go back and save.",
    discardLabel: 'Discard Draft',
  })

  function save() {
    if (running || incomplete || !isReadyToSave(draft)) return
    const saveAll = async () => {
      const block = await apiClient.blocks.create({
        ...draft,
        name: draft.name.trim(),
        tags: [...draft.tags],
      })
      // From here on it exists: another try would make a second one.
      await reloadBlocks().catch(() => {})
      const failedCount = await heldOutputs.saveHeld(block.id)
      if (failedCount === 0) return onCreated(block)
      setIncomplete({ block, warning: formatHeldSaveFailureMessage(failedCount, 'block') })
    }
    guardDrafts(() => run(saveAll))
  }
  const cancel = () => guardNavigation(onCancelled)
  const leave = incomplete ? () => onCreated(incomplete.block) : cancel
  useImperativeHandle(ref, () => ({ guardNavigation, save, cancelEdit: leave, copy() {} }))

  if (incomplete) {
    return (
      <div className="flex h-full flex-col items-center justify-center gap-4 px-5 text-center">
        <p>{incomplete.warning}</p>
        <Button onClick={leave}>Continue</Button>
      </div>
    )
  }
  return (
    <>
      <BlockForm
        draft={draft}
        onChange={change}
        libraryId={folder?.libraryId ?? activeLibraryId ?? PERSONAL_LIBRARY_ID}
        namePlaceholder="New block name…"
        focus="name"
        saving={running}
        problem={problem}
        onSave={save}
        onCancel={cancel}
        dock={<HeldExpectedOutputSection held={heldOutputs} />}
      />
      {leaveQuestion}
    </>
  )
}

import { useReducer, useState } from 'react'
import type { Prompt } from '../../shared/items.ts'
import { defaultCategory } from '../../shared/text/categories.ts'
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
import { PromptForm } from './PromptForm.tsx'
import { changeDraft, isStarted, newPromptDraft } from './promptDraft.ts'

interface PromptCreateFormProps {
  onCreated: (prompt: Prompt) => void
  onCancelled: () => void
}

/** Writes a new static prompt. */
export function PromptCreateForm({ onCreated, onCancelled }: PromptCreateFormProps) {
  const { config, reloadPrompts } = useAppData()
  const { activeFolderId } = useAppFilters()
  const [typed, change] = useReducer(changeDraft, activeFolderId, newPromptDraft)
  const heldOutputs = useHeldExpectedOutputs('prompt')
  /** The prompt is there, but not all that was to go with it. */
  const [incomplete, setIncomplete] = useState<{ prompt: Prompt; warning: string } | null>(null)

  const category = typed.category ?? defaultCategory('standard', false, config.promptTypes)
  const draft = { ...typed, category }
  const libraryId = useItemLibrary(null, draft.folderId)
  const guard = useLeaveGuard(!incomplete && (isStarted(draft) || heldOutputs.entries.length > 0), {
    title: 'Discard your new prompt?',
    text: "You'll lose the draft you've started. Keep editing to go back and save.",
    discardLabel: 'Discard Draft',
  })
  const { save, saving, problem } = useItemSave(guard)
  const acceptedRun = useAcceptedRun('prompt', null)
  const canSave = draft.name.trim() !== '' && draft.text.trim() !== ''

  function savePrompt() {
    if (incomplete || !canSave) return
    const { name, text, description, tags, ...rest } = draft
    save({
      send: () =>
        apiClient.prompts.create(
          {
            ...rest,
            name: name.trim(),
            description: description.trim(),
            tags: [...tags],
            saveMode: 'static',
            staticText: text,
          },
          acceptedRun.forSave(),
        ),
      reload: reloadPrompts,
      held: heldOutputs,
      word: 'prompt',
      finish: (prompt, warning) =>
        warning ? setIncomplete({ prompt, warning }) : onCreated(prompt),
    })
  }
  const leave = incomplete ? () => onCreated(incomplete.prompt) : onCancelled
  useScreenHandle({ save: savePrompt, cancelEdit: leave })

  if (incomplete) return <SavedInPart warning={incomplete.warning} onContinue={leave} />
  return (
    <PromptForm
      draft={draft}
      onChange={change}
      libraryId={libraryId}
      namePlaceholder="New prompt name…"
      focus="name"
      canSave={canSave}
      saving={saving}
      problem={problem}
      onSave={savePrompt}
      onCancel={leave}
      noteFocus={guard.noteFocus}
      assist={{
        target: 'staticPrompt',
        name: draft.name,
        onAccept: acceptedRun.remember,
      }}
      dock={<HeldExpectedOutputSection held={heldOutputs} />}
    />
  )
}

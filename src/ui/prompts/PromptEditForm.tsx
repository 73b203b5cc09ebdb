import { useReducer } from 'react'
import type { Prompt } from '../../shared/items.ts'
import { useAcceptedRun } from '../assist/rewrite/useAcceptedRun.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useScreenHandle } from '../foundation/state/useScreen.ts'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { useLeaveGuard } from '../foundation/useLeaveGuard.ts'
import { tagsToSave } from '../items/editTags.ts'
import { ExpectedOutputSection } from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import { useItemSave } from '../items/form/useItemSave.ts'
import { PromptForm } from './PromptForm.tsx'
import { changeDraft, differsFromPrompt, promptDraftOf } from './promptDraft.ts'

interface PromptEditFormProps {
  /** As it is stored now, which may change while it is edited. */
  prompt: Prompt
  /** It is saved, or the edits are dropped. */
  onDone: () => void
}

export function PromptEditForm({ prompt, onDone }: PromptEditFormProps) {
  const { reloadPrompts } = useAppData()
  const hasTags = useFeature('tags')
  const [draft, change] = useReducer(changeDraft, prompt, promptDraftOf)
  const guard = useLeaveGuard(differsFromPrompt(draft, prompt), {
    title: 'Discard your changes?',
    text: "You'll lose the edits you've made to this prompt. Keep editing to go back and save.",
    discardLabel: 'Discard Changes',
  })
  const { save, saving, problem } = useItemSave(guard)
  const acceptedRun = useAcceptedRun('prompt', prompt.id)
  const canSave = draft.name.trim() !== ''
  const category = draft.category ?? ''

  function savePrompt() {
    if (!canSave) return
    save({
      send: () =>
        apiClient.prompts.update(
          prompt.id,
          {
            name: draft.name.trim(),
            staticText: draft.text,
            category,
            description: draft.description.trim(),
            tags: tagsToSave(hasTags, prompt.tags, draft.tags),
            maxCharCount: draft.maxCharCount,
          },
          acceptedRun.forSave(),
        ),
      reload: reloadPrompts,
      word: 'prompt',
      finish: onDone,
    })
  }
  // While it is being saved, it can't be cancelled.
  const cancel = () => saving || guard.guardOthers(onDone)
  useScreenHandle({ save: savePrompt, cancelEdit: cancel })

  return (
    <PromptForm
      draft={{ ...draft, category }}
      onChange={change}
      libraryId={prompt.libraryId}
      namePlaceholder="Prompt name"
      focus="text"
      canSave={canSave}
      saving={saving}
      problem={problem}
      onSave={savePrompt}
      onCancel={cancel}
      noteFocus={guard.noteFocus}
      assist={{
        target: 'staticPrompt',
        itemId: prompt.id,
        name: draft.name,
        onAccept: acceptedRun.remember,
      }}
      dock={<ExpectedOutputSection entityType="prompt" entityId={prompt.id} />}
    />
  )
}

/*
 * Edits an existing static prompt. One hook keeps the draft, what it began as and what is to be
 * saved; the other takes these to run the form and send the update. Both are given the same reload
 * of the prompts.
 */
import type { ListedPrompt, Prompt } from '../../shared/items.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { ExpectedOutputSection } from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import { RemadeNote } from '../items/form/RemadeItem.tsx'
import { editKey, useEditForm } from '../items/form/useEditForm.ts'
import { useEdits } from '../items/form/useEdits.ts'
import { PromptForm } from './PromptForm.tsx'
import { promptDraftOf, promptFields } from './promptDraft.ts'

interface PromptEditFormProps {
  prompt: ListedPrompt
  /** It is saved, or the edits are dropped. */
  onDone: () => void
}

export function PromptEditForm({ prompt, onDone }: PromptEditFormProps) {
  const { prompts, reloadPrompts } = useAppData()
  // The key contains the prompt's id, which keeps the edits of different prompts apart.
  const { draft, began, hasEdits, held, change, toSave } = useEdits({
    opened: prompt,
    formKey: editKey('prompt', prompt.id),
    items: prompts,
    reload: reloadPrompts,
    draftOf: promptDraftOf,
  })
  // Only the name is required below. Unlike in the form for a new prompt, the text may be empty.
  const { name, category } = draft
  const { form, onAccept } = useEditForm<Prompt>({
    kind: 'prompt',
    id: prompt.id,
    name: prompt.name,
    held,
    hasEdits,
    canSave: name.trim() !== '',
    // toSave is given promptFields to shape the draft into the fields of the update.
    send: (aiRunId) => apiClient.prompts.update(prompt.id, toSave(promptFields), aiRunId),
    reload: reloadPrompts,
    onDone,
  })

  // followsText holds only while the text equals the one the edits began with. A missing category
  // is passed on as '', since PromptForm requires a string.
  return (
    <PromptForm
      {...form}
      followsText={draft.text === began.text}
      notice={prompt.saveMode === 'dynamic' && <RemadeNote saveMode="dynamic" />}
      draft={{ ...draft, category: category ?? '' }}
      onChange={change}
      libraryId={prompt.libraryId}
      namePlaceholder="Prompt name"
      focus="text"
      assist={{ target: 'staticPrompt', itemId: prompt.id, name, onAccept }}
      dock={<ExpectedOutputSection entityType="prompt" item={prompt} />}
    />
  )
}

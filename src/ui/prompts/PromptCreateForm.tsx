/*
 * Holds the draft of a new static prompt and sends it once it has a name and a text. The typed
 * values live in a draft under a key for new prompts, and a default category is laid over them for
 * display and saving. If the form hook reports a warning, a notice takes the place of the form.
 */
import type { Prompt } from '../../shared/items.ts'
import { defaultCategory } from '../../shared/text/categories.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { HeldExpectedOutputSection } from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import { SavedInPart } from '../items/form/SavedInPart.tsx'
import { newKey, useCreateForm } from '../items/form/useCreateForm.ts'
import { useDraft } from '../items/form/useDraft.ts'
import { PromptForm } from './PromptForm.tsx'
import { isStarted, newPromptDraft, promptFields } from './promptDraft.ts'

interface PromptCreateFormProps {
  onCreated: (prompt: Prompt) => void
  onCancelled: () => void
}

/** Writes a new static prompt. */
export function PromptCreateForm({ onCreated, onCancelled }: PromptCreateFormProps) {
  const { config, reloadPrompts } = useAppData()
  const [typed, change] = useDraft(newKey('prompt'), () => newPromptDraft)
  // Worked out on each render and kept out of the typed draft, so it follows the configured types
  // until a category is chosen.
  const category = typed.category ?? defaultCategory('standard', false, config.promptTypes)
  const draft = { ...typed, category }
  const { name, text } = draft
  const { form, heldOutputs, onAccept, warning } = useCreateForm({
    kind: 'prompt',
    draft: typed,
    isStarted: isStarted(draft),
    canSave: name.trim() !== '' && text.trim() !== '',
    // Sends the draft with the default category filled in, not the bare typed values; the folder
    // goes in the body and the library separately.
    send: ({ libraryId, folderId }, aiRunId) =>
      apiClient.prompts.create({ ...promptFields(draft), folderId }, libraryId, aiRunId),
    reload: reloadPrompts,
    onCreated,
    onCancelled,
  })

  // Continuing takes the cancel path, not another save.
  if (warning) return <SavedInPart warning={warning} onContinue={form.onCancel} />
  return (
    <PromptForm
      {...form}
      draft={draft}
      onChange={change}
      namePlaceholder="New prompt name…"
      focus="name"
      assist={{ target: 'staticPrompt', name, onAccept }}
      dock={<HeldExpectedOutputSection held={heldOutputs} />}
    />
  )
}

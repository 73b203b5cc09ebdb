import type { Prompt } from '../../shared/items.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { ExpectedOutputSection } from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import { useEditForm } from '../items/form/useEditForm.ts'
import { useEdits } from '../items/form/useEdits.ts'
import { PromptForm } from './PromptForm.tsx'
import { differsFromPrompt, promptDraftOf } from './promptDraft.ts'

interface PromptEditFormProps {
  /** As it is stored now, which may change while it is edited. */
  prompt: Prompt
  /** It is saved, or the edits are dropped. */
  onDone: () => void
}

export function PromptEditForm({ prompt, onDone }: PromptEditFormProps) {
  const { reloadPrompts } = useAppData()
  const { draft, edits, change, wouldReplace } = useEdits(promptDraftOf(prompt))
  const { name, category } = draft
  const { form, onAccept } = useEditForm({
    kind: 'prompt',
    id: prompt.id,
    hasEdits: differsFromPrompt(draft, prompt),
    canSave: name.trim() !== '',
    send(aiRunId) {
      const { name, text, category, description, tags, maxCharCount } = edits
      const patch = {
        name: name?.trim(),
        staticText: text,
        category: category ?? undefined,
        description: description?.trim(),
        tags: tags && [...tags],
        maxCharCount,
      }
      return apiClient.prompts.update(prompt.id, patch, aiRunId)
    },
    reload: reloadPrompts,
    onDone,
  })

  return (
    <PromptForm
      {...form}
      followsText={edits.text === undefined}
      replaces={wouldReplace('text')}
      draft={{ ...draft, category: category ?? '' }}
      onChange={change}
      libraryId={prompt.libraryId}
      namePlaceholder="Prompt name"
      focus="text"
      assist={{ target: 'staticPrompt', itemId: prompt.id, name, onAccept }}
      dock={<ExpectedOutputSection entityType="prompt" entityId={prompt.id} />}
    />
  )
}

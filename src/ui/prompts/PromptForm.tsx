import type { ComponentProps, ReactNode } from 'react'
import { ItemForm } from '../items/form/ItemForm.tsx'
import { PromptProperties } from '../items/form/PromptProperties.tsx'
import { TypedTextNotes } from '../items/text/TypedTextNotes.tsx'
import type { PromptDraft } from './promptDraft.ts'

interface PromptFormProps
  extends Pick<
    ComponentProps<typeof ItemForm>,
    | 'libraryId'
    | 'namePlaceholder'
    | 'focus'
    | 'canSave'
    | 'saving'
    | 'problem'
    | 'onSave'
    | 'onCancel'
    | 'noteFocus'
    | 'assist'
  > {
  draft: PromptDraft & { category: string }
  /** Always the same function. */
  onChange: (change: Partial<PromptDraft>) => void
  /** Stands under the text. */
  dock: ReactNode
}

/** The pane in which a static prompt is written. */
export function PromptForm({ draft, onChange, dock, ...form }: PromptFormProps) {
  const { name, text, ...properties } = draft
  return (
    <ItemForm
      {...form}
      name={name}
      onChangeName={(name) => onChange({ name })}
      text={text}
      textPlaceholder="Write the prompt text..."
      onChangeText={(text) => onChange({ text })}
      notes={
        <TypedTextNotes text={text} libraryId={form.libraryId} limit={properties.maxCharCount} />
      }
    >
      {dock}
      <PromptProperties kind="prompt" {...properties} onChange={onChange} />
    </ItemForm>
  )
}

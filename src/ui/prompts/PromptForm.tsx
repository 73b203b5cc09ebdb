/*
 * Lays out the fields shared by creating and editing a static prompt. It keeps no state: each
 * change goes up through onChange as a partial draft, and the new draft comes back as a prop.
 */
import type { ReactNode } from 'react'
import { ItemForm, type ItemFormFrame } from '../items/form/ItemForm.tsx'
import { PromptProperties } from '../items/form/PromptProperties.tsx'
import type { NewPlace } from '../items/form/useNewPlace.ts'
import { TypedTextNotes } from '../items/text/TypedTextNotes.tsx'
import type { PromptDraft } from './promptDraft.ts'

/** The place: only of a new one. */
interface PromptFormProps extends ItemFormFrame, Partial<NewPlace> {
  /**
   * Stricter than the draft itself: the caller must settle a missing category first.
   */
  draft: PromptDraft & { category: string }
  /** Always the same function. */
  onChange: (change: Partial<PromptDraft>) => void
  /** Stands under the text. */
  dock: ReactNode
}

/** The pane in which a static prompt is written. */
export function PromptForm({
  draft,
  onChange,
  place,
  choosePlace,
  dock,
  ...frame
}: PromptFormProps) {
  // Whatever isn't name or text goes on to PromptProperties, so a field added to the draft arrives
  // there without a change here.
  const { name, text, ...properties } = draft
  return (
    <ItemForm
      {...frame}
      name={name}
      onChangeName={(name) => onChange({ name })}
      text={text}
      textPlaceholder="Write the prompt text..."
      onChangeText={(text) => onChange({ text })}
      notes={
        <TypedTextNotes text={text} libraryId={frame.libraryId} limit={properties.maxCharCount} />
      }
    >
      {dock}
      <PromptProperties
        kind="prompt"
        {...properties}
        place={place}
        choosePlace={choosePlace}
        onChange={onChange}
      />
    </ItemForm>
  )
}

import type { ReactNode } from 'react'
import { ItemForm, type ItemFormFrame } from '../items/form/ItemForm.tsx'
import type { NewPlace } from '../items/form/useNewPlace.ts'
import { TextStats } from '../items/text/TextStats.tsx'
import { BlockProperties } from './BlockProperties.tsx'
import type { BlockDraft } from './blockDraft.ts'

/** The place: only of a new one. */
interface BlockFormProps extends ItemFormFrame, Partial<NewPlace> {
  draft: BlockDraft
  /** Always the same function. */
  onChange: (change: Partial<BlockDraft>) => void
  /** Stands under the text. */
  dock: ReactNode
}

/** The pane in which a block is written. */
export function BlockForm({ draft, onChange, place, choosePlace, dock, ...frame }: BlockFormProps) {
  return (
    <ItemForm
      {...frame}
      name={draft.name}
      onChangeName={(name) => onChange({ name })}
      text={draft.content}
      textPlaceholder="Write the block's text..."
      onChangeText={(content) => onChange({ content })}
      notes={<TextStats text={draft.content} />}
    >
      {dock}
      <BlockProperties
        type={draft.type}
        tags={draft.tags}
        place={place}
        choosePlace={choosePlace}
        onChange={onChange}
      />
    </ItemForm>
  )
}

import type { ComponentProps, ReactNode } from 'react'
import { ItemForm } from '../items/form/ItemForm.tsx'
import { TextStats } from '../items/text/TextStats.tsx'
import { BlockProperties } from './BlockProperties.tsx'
import { type BlockDraft, isReadyToSave } from './blockDraft.ts'

interface BlockFormProps
  extends Pick<
    ComponentProps<typeof ItemForm>,
    | 'libraryId'
    | 'namePlaceholder'
    | 'focus'
    | 'saving'
    | 'problem'
    | 'onSave'
    | 'onCancel'
    | 'noteFocus'
    | 'assist'
  > {
  draft: BlockDraft
  /** Always the same function. */
  onChange: (change: Partial<BlockDraft>) => void
  /** Stands under the text. */
  dock: ReactNode
}

/** The pane in which a block is written. */
export function BlockForm({ draft, onChange, dock, ...form }: BlockFormProps) {
  return (
    <ItemForm
      {...form}
      name={draft.name}
      onChangeName={(name) => onChange({ name })}
      text={draft.content}
      textPlaceholder="Write the block's text..."
      onChangeText={(content) => onChange({ content })}
      canSave={isReadyToSave(draft)}
      notes={<TextStats text={draft.content} />}
    >
      {dock}
      <BlockProperties
        type={draft.type}
        tags={draft.tags}
        folderId={draft.folderId}
        onChange={onChange}
      />
    </ItemForm>
  )
}

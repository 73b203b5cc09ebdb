import { Check, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { MarkdownRichEditor } from '../editors/MarkdownRichEditor.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { IconButton } from '../foundation/controls/IconButton.tsx'
import { Input } from '../foundation/controls/Input.tsx'
import { textStatsLine } from '../items/textStats.ts'
import { useLibraryVariables } from '../items/useLibraryVariables.ts'
import { BlockProperties } from './BlockProperties.tsx'
import { type BlockDraft, isReadyToSave } from './blockDraft.ts'

interface BlockFormProps {
  draft: BlockDraft
  /** Always the same function. */
  onChange: (change: Partial<BlockDraft>) => void
  /** Whose variables the text may use. */
  libraryId: string
  namePlaceholder: string
  /** Where writing begins. */
  focus: 'name' | 'text'
  saving: boolean
  /** Why the last save failed. */
  problem: string
  onSave: () => void
  onCancel: () => void
  /** Stands under the text. */
  dock: ReactNode
}

/** The pane in which a block is written. */
export function BlockForm({
  draft,
  onChange,
  libraryId,
  namePlaceholder,
  focus,
  saving,
  problem,
  onSave,
  onCancel,
  dock,
}: BlockFormProps) {
  const { variableNames } = useLibraryVariables(libraryId)
  return (
    <div className="flex h-full flex-col">
      <div className="flex shrink-0 items-center gap-1.5 px-4 pt-3">
        <Input
          autoFocus={focus === 'name'}
          aria-label="Name"
          placeholder={namePlaceholder}
          value={draft.name}
          onChange={(event) => onChange({ name: event.target.value })}
          className="mr-1 h-8 font-semibold"
        />
        <IconButton label="Cancel" disabled={saving} onClick={onCancel}>
          <X aria-hidden />
        </IconButton>
        <IconButton
          label="Save"
          variant="default"
          disabled={saving || !isReadyToSave(draft)}
          onClick={onSave}
        >
          <Check aria-hidden />
        </IconButton>
      </div>
      <FieldError className="px-4 pt-1.5">{problem}</FieldError>
      <div className="flex min-h-0 flex-1 flex-col gap-2 overflow-y-auto px-4 py-3">
        {/* The text takes the room there is, and scrolls in it. */}
        <div className="grid min-h-60 flex-1 basis-0 grid-cols-[minmax(0,1fr)] grid-rows-[minmax(0,1fr)]">
          <MarkdownRichEditor
            value={draft.content}
            onChange={(content) => onChange({ content })}
            placeholder="Write the block's text..."
            autoFocus={focus === 'text'}
            minHeightClassName="min-h-48"
            variableNames={variableNames}
          />
        </div>
        <p className="text-caption text-text-3">{textStatsLine(draft.content)}</p>
      </div>
      {dock}
      <BlockProperties
        type={draft.type}
        tags={draft.tags}
        folderId={draft.folderId}
        onChange={onChange}
      />
    </div>
  )
}

import { Check, X } from 'lucide-react'
import { type KeyboardEvent, type ReactNode, useId } from 'react'
import { MarkdownRichEditor } from '../editors/MarkdownRichEditor.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { IconButton } from '../foundation/controls/IconButton.tsx'
import { Input } from '../foundation/controls/Input.tsx'
import { isComposing } from '../foundation/controls/openLayers.ts'
import type { LeaveGuard } from '../foundation/useLeaveGuard.ts'
import { useStill } from '../foundation/useStill.ts'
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
  noteFocus: LeaveGuard['noteFocus']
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
  noteFocus,
  dock,
}: BlockFormProps) {
  const { variableNames } = useLibraryVariables(libraryId)
  const form = useStill<HTMLDivElement>(saving)
  const textId = useId()

  function goOnToText(event: KeyboardEvent) {
    if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
    event.preventDefault()
    document.getElementById(textId)?.focus()
  }

  return (
    <div ref={form} onFocusCapture={noteFocus} className="relative flex h-full flex-col">
      <div className="shrink-0 pt-3 pr-24 pl-4">
        <Input
          autoFocus={focus === 'name'}
          aria-label="Name"
          placeholder={namePlaceholder}
          value={draft.name}
          onChange={(event) => onChange({ name: event.target.value })}
          onKeyDown={goOnToText}
          className="h-8 font-semibold"
        />
      </div>
      <FieldError className="px-4 pt-1.5">{problem}</FieldError>
      <div className="flex min-h-0 flex-1 flex-col gap-2 overflow-y-auto px-4 py-3">
        {/* The text takes the room there is, and scrolls in it. */}
        <div className="grid min-h-60 flex-1 basis-0 grid-cols-[minmax(0,1fr)] grid-rows-[minmax(0,1fr)]">
          <MarkdownRichEditor
            id={textId}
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
      {/* Beside the name, but the keyboard goes from there to the text. */}
      <div className="absolute top-3 right-4 flex gap-1.5">
        <IconButton label="Cancel" disabled={saving} onClick={onCancel}>
          <X aria-hidden />
        </IconButton>
        <IconButton
          label="Save"
          variant="default"
          busy={saving}
          disabled={!isReadyToSave(draft)}
          onClick={onSave}
        >
          <Check aria-hidden />
        </IconButton>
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

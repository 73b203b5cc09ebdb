import { useId } from 'react'
import type { AcceptedAiRun } from '../../../shared/ai/runs.ts'
import { type Block, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import type { Begun } from '../../../shared/schemas/began.ts'
import { useAcceptedRun } from '../../assist/rewrite/useAcceptedRun.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { Input } from '../../foundation/controls/Input.tsx'
import { Label } from '../../foundation/controls/Label.tsx'
import { Message } from '../../foundation/controls/Message.tsx'
import { useReturnedText } from '../../foundation/state/droppedText.ts'
import { itemTarget } from '../../foundation/state/screens.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { useLeaveGuard } from '../../foundation/useLeaveGuard.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import { useStill } from '../../foundation/useStill.ts'
import { AssistedText } from '../../items/form/AssistedText.tsx'
import { BlockTypeSelect } from '../../items/form/BlockTypeSelect.tsx'
import { type BlockFields, blockFieldsOf, blockFieldsToSave } from '../../items/form/blockFields.ts'
import { editKey, type HeldItemEdits } from '../../items/form/useEditForm.ts'
import { useEdits } from '../../items/form/useEdits.ts'
import { TagsInput } from '../../items/TagsInput.tsx'
import { useLibraryVariables } from '../../items/text/useLibraryVariables.ts'
import { promptsUsingBlock } from '../../library/entries/usedBy.ts'

interface EditBlockDialogProps {
  open: boolean
  block: Block
  /** It belongs to this prompt alone, and is saved with it. */
  isEmbedded: boolean
  /** Gets what the person has changed, and the AI rewrite that was accepted last. */
  onSave: (edit: Begun<BlockFields>, acceptedRun: AcceptedAiRun | null) => Promise<void>
  onClose: () => void
}

/** Names what opens the dialog again: the block's card. */
export function cardOpener(blockId: string): string {
  return `card of ${blockId}`
}

/** Edits the block behind a card. Give it another `key` with each opening. */
export function EditBlockDialog({
  open,
  block,
  isEmbedded,
  onSave,
  onClose,
}: EditBlockDialogProps) {
  const hasTags = useFeature('tags')
  const { variableNames } = useLibraryVariables(block.libraryId)
  const { reloadBlocks, reloadPrompts } = useAppData()
  const { libraryName } = useLibraries()
  const key = editKey('block', block.id)
  const { draft, began, hasEdits, held, change, toSave } = useEdits({
    opened: block,
    formKey: key,
    items: [block],
    // One of its own is read again with the prompt.
    reload: isEmbedded ? reloadPrompts : reloadBlocks,
    draftOf: blockFieldsOf,
  })
  const { run, running, problem } = useRequest('Failed to save the block.')
  const form = useStill<HTMLDivElement>(running)
  const returned = useReturnedText<HeldItemEdits>(key)
  const acceptedRun = useAcceptedRun('block', block.id, returned?.acceptedRun)
  const allHeld: HeldItemEdits = { ...held, acceptedRun: acceptedRun.latest }
  const id = useId()

  const { name, type, content, tags } = draft
  // Closing it asks nothing, since one click brings back what was typed; whatever else would take it away asks first.
  const question = {
    title: 'Discard your changes?',
    text: "You'll lose the edits you've made to this block. Keep editing to go back and save.",
    discardLabel: 'Discard Changes',
  }
  const { settle, noteFocus } = useLeaveGuard(hasEdits, question, {
    open,
    close: onClose,
    text: {
      key,
      opener: cardOpener(block.id),
      held: allHeld,
      what: `“${name || block.name}”`,
      changes: block.id,
      // Without its card, a library block is edited on its own screen.
      ...(!isEmbedded && { target: itemTarget('block', block.id, 'edit') }),
    },
  })
  const canSave = name.trim() !== '' && content.trim() !== '' && type !== ''
  const save = () =>
    run(async () => {
      if (hasEdits) await onSave(toSave(blockFieldsToSave), acceptedRun.latest)
      settle()
      onClose()
    })

  const cancel = () => running || onClose()

  return (
    <Dialog open={open} onOpenChange={cancel}>
      <DialogContent className="max-w-150">
        <DialogHeader>
          <DialogTitle>Edit block</DialogTitle>
          <DialogDescription>
            {isEmbedded
              ? 'This block is embedded in this prompt only. Your changes are saved when you save the prompt.'
              : block.libraryId === PERSONAL_LIBRARY_ID
                ? 'This block is saved in your Block Library.'
                : `This block is saved in ${libraryName(block.libraryId)}. Everyone there gets your changes.`}
          </DialogDescription>
        </DialogHeader>
        <div ref={form} onFocusCapture={noteFocus} className="flex flex-col gap-4">
          {!isEmbedded && <SharedBlockWarning blockId={block.id} />}
          <div className="flex gap-3">
            <div className="flex min-w-0 flex-1 flex-col gap-1.5">
              <Label htmlFor={`${id}-name`}>Name</Label>
              <Input
                id={`${id}-name`}
                value={name}
                onChange={(event) => change({ name: event.target.value })}
              />
            </div>
            <div className="w-40">
              <BlockTypeSelect value={type} onChange={(type) => change({ type })} />
            </div>
          </div>
          <AssistedText
            value={content}
            onChange={(content) => change({ content })}
            placeholder="Write the block's text…"
            autoFocus
            minHeightClassName="min-h-40"
            variableNames={variableNames}
            followsText={content === began.content}
            assist={{
              ...(isEmbedded
                ? { target: 'embeddedBlock', itemId: block.scopedToPromptId }
                : { target: 'block', itemId: block.id }),
              blockType: type,
              name,
              onAccept: acceptedRun.remember,
            }}
          />
          {!isEmbedded && hasTags && (
            <TagsInput id={`${id}-tags`} value={tags} onChange={(tags) => change({ tags })} />
          )}
        </div>
        <FieldError>{problem}</FieldError>
        <DialogFooter>
          <Button variant="outline" disabled={running} onClick={cancel}>
            Cancel
          </Button>
          <Button saves disabled={!canSave} busy={running} onClick={save}>
            {isEmbedded ? 'Done' : 'Save block'}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

const MAX_PROMPTS_LISTED = 5

/** A library block changes wherever it is used. */
function SharedBlockWarning({ blockId }: { blockId: string }) {
  const names = promptsUsingBlock(blockId, useAppData().prompts)
  const others = names.length - MAX_PROMPTS_LISTED
  return (
    <Message kind="warning" role="alert">
      <p>
        Saving changes this block everywhere it's used
        {names.length === 0
          ? '.'
          : `, including ${names.length} saved ${names.length === 1 ? 'prompt' : 'prompts'}:`}
      </p>
      {names.length > 0 && (
        <ul className="my-1 list-disc pl-5">
          {names.slice(0, MAX_PROMPTS_LISTED).map((name, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two prompts may have one name
            <li key={index}>{name}</li>
          ))}
          {others > 0 && <li>and {others} more</li>}
        </ul>
      )}
      <p>
        To change it for this prompt only, close this and use Convert to embedded block instead.
      </p>
    </Message>
  )
}

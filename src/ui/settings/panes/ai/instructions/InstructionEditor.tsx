/*
 * Edits the text of one instruction and offers to save, cancel, reset or undo. useTextSave holds
 * the typed text and the save state, and every store it makes goes through the callback given
 * here, which checks the length before calling onSave. When the built-in text is newer than the
 * one the entry was based on, a notice lets the person compare the two, take the new one or keep
 * their own. The leave guard is told whenever the shown text differs from the stored one.
 */
import { useId, useState } from 'react'
import {
  hasNewerDefault,
  resetAiInstruction,
} from '../../../../../shared/ai/instructions/instructionSet.ts'
import { AI_INSTRUCTION_TEXT_LIMIT } from '../../../../../shared/ai/instructions/ranges.ts'
import {
  type AiInstructionEntry,
  aiInstructionDefaultFor,
  aiInstructionsDefaultVersionFor,
} from '../../../../../shared/ai/instructions/shippedSets.ts'
import { AppError } from '../../../../../shared/errors.ts'
import { DiffText } from '../../../../assist/rewrite/DiffText.tsx'
import { diffLines } from '../../../../assist/rewrite/lineDiff.ts'
import { Button } from '../../../../foundation/controls/Button.tsx'
import { Textarea } from '../../../../foundation/controls/Textarea.tsx'
import { useLeaveGuard } from '../../../../foundation/useLeaveGuard.ts'
import { EditButtons } from './EditButtons.tsx'
import { NewerDefault } from './NewerDefault.tsx'
import { UNSAVED_INSTRUCTION } from './unsavedInstruction.ts'
import { useTextSave } from './useInstructions.ts'

interface InstructionEditorProps {
  entry: AiInstructionEntry
  /**
   * A rejected promise counts as a failed save, so the caller must let storage errors through.
   */
  onSave: (entry: AiInstructionEntry) => Promise<void>
}

/** The text of one instruction. */
export function InstructionEditor({ entry, onSave }: InstructionEditorProps) {
  const id = useId()
  const { typed, type, isBusy, message, cancel, store, storeBeside, reset, undo } = useTextSave<
    AiInstructionEntry,
    string
  >(entry, async (next) => {
    // Checked on saving and not while typing, so a text that is too long can stay in the field to
    // be shortened. A length equal to the limit passes; one more throws before onSave, and nothing
    // is stored.
    const { length } = next.text
    if (length > AI_INSTRUCTION_TEXT_LIMIT) throw new AppError(400, tooLongSentence(length))
    await onSave(next)
  })
  // Null in typed means no unsaved change. Typing back to exactly the stored text sets it to null
  // again, so the buttons and the leave guard see a clean editor. An emptied field is '' and not
  // null, so it counts as a change.
  const text = typed ?? entry.text
  const [showsChanges, setShowsChanges] = useState(false)
  // Looked up by scope as well as id, because the same instruction can have a different built-in
  // text in another scope.
  const builtIn = aiInstructionDefaultFor(entry.id, entry.scope)
  const { noteFocus } = useLeaveGuard(text !== entry.text, UNSAVED_INSTRUCTION)

  return (
    <section aria-labelledby={id} onFocusCapture={noteFocus} className="flex min-w-0 flex-col">
      <h4 id={id} className="text-base font-semibold">
        {builtIn.label}
      </h4>
      <p className="mt-0.5 text-caption text-text-3">{builtIn.description}</p>
      {hasNewerDefault(entry) && (
        <NewerDefault
          text="A newer default is available. Your text is kept until you choose."
          isBusy={isBusy}
          onUse={() => reset(resetAiInstruction(entry), 'Now using the new default.')}
          onKeep={() => {
            // Keeping stores the entry with the current default version and its text as it was
            // stored, not what is being typed. The version is what marks this default as seen, so
            // the notice goes away until a later one.
            const defaultVersion = aiInstructionsDefaultVersionFor(entry.scope)
            return storeBeside({ ...entry, defaultVersion }, 'Kept your text.')
          }}
        >
          <Button
            variant="outline"
            size="row"
            aria-expanded={showsChanges}
            onClick={() => setShowsChanges(!showsChanges)}
          >
            {showsChanges ? 'Hide differences' : 'Show differences'}
          </Button>
        </NewerDefault>
      )}
      {showsChanges && hasNewerDefault(entry) && (
        <div className="mt-2.5">
          <p className="mb-1 text-caption text-text-3">
            Lines marked − are only in your text; lines marked + are only in the new default.
          </p>
          <div className="max-h-72 overflow-y-auto rounded-card border py-1">
            <DiffText
              lines={diffLines(entry.text, builtIn.text)}
              words={{ added: 'New default: ', removed: 'Yours: ' }}
            />
          </div>
        </div>
      )}
      <Textarea
        aria-label={`${builtIn.label} text`}
        spellCheck={false}
        value={text}
        onChange={({ target: { value } }) => type(value === entry.text ? null : value)}
        className="mt-3 min-h-80 resize-y font-mono text-small focus:shadow-none"
      />
      <p className="mt-2 text-caption text-text-3">
        {entry.userModified
          ? 'Modified. Reset puts the built-in text back.'
          : 'This is the built-in text.'}
      </p>
      <EditButtons
        isDirty={text !== entry.text}
        isModified={entry.userModified}
        isBusy={isBusy}
        message={message}
        undo={undo}
        saveLook="default"
        onSave={() => store({ ...entry, text }, 'Saved.')}
        onCancel={cancel}
        onReset={() => reset(resetAiInstruction(entry), 'Reset to the built-in text.')}
        className="mt-2.5"
      />
    </section>
  )
}

function tooLongSentence(length: number): string {
  // Both counts get the separators of the person's locale: 12345 reads as 12,345 in American
  // English.
  const [most, has] = [AI_INSTRUCTION_TEXT_LIMIT, length].map((count) => count.toLocaleString())
  return `An instruction may have ${most} characters, and this one has ${has}. Shorten it, then save.`
}

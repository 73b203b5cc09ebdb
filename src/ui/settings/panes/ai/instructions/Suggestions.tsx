/*
 * Renders one editor for each quick instruction in the set and saves a changed one back into the
 * store. An editor lays the typed text over the stored text, and the fields, the dirty check, the
 * leave guard and the hidden-slot note all work from that one pair of label and instruction.
 * Saving, resetting and keeping one's text run through useTextSave, which gets the onSave that
 * Suggestions passes down.
 */
import { useId } from 'react'
import { AI_INSTRUCTIONS_DEFAULT_VERSION } from '../../../../../shared/ai/instructions/cloudDefaults.ts'
import { withAiSuggestion } from '../../../../../shared/ai/instructions/editing.ts'
import type { AiInstructionSet } from '../../../../../shared/ai/instructions/instructionSet.ts'
import {
  AI_SUGGESTION_INSTRUCTION_MAX,
  AI_SUGGESTION_LABEL_MAX,
  type AiSuggestion,
  aiSuggestionDefault,
  hasNewerSuggestionDefault,
  resetAiSuggestion,
} from '../../../../../shared/ai/instructions/suggestions.ts'
import { Input } from '../../../../foundation/controls/Input.tsx'
import { Label } from '../../../../foundation/controls/Label.tsx'
import { useLeaveGuard } from '../../../../foundation/useLeaveGuard.ts'
import { EditButtons } from './EditButtons.tsx'
import { Markers } from './Markers.tsx'
import { NewerDefault } from './NewerDefault.tsx'
import { UNSAVED_SUGGESTION } from './unsavedInstruction.ts'
import { type StoreInstructions, useTextSave } from './useInstructions.ts'

interface SuggestionsProps {
  set: AiInstructionSet
  store: StoreInstructions
}

/** The quick instructions of the AI assist window. */
export function Suggestions({ set, store }: SuggestionsProps) {
  // onSave gives the store a function instead of a finished set. The change is laid on the set
  // that function receives, not on the `set` of this render, which may be out of date by the time
  // the save runs.
  return (
    <div className="px-4 py-3">
      <h4 className="font-medium">Suggestions</h4>
      <p className="max-w-128 text-text-3">
        Three one-click instructions shown at the top of the AI assist window, the same for every
        provider. Clicking one sends its instruction at once, and pressing 1, 2 or 3 does the same.
        Leave a name empty to hide that slot.
      </p>
      {set.suggestions.map((suggestion, index) => (
        <SuggestionEditor
          key={suggestion.id}
          suggestion={suggestion}
          position={index + 1}
          onSave={(next) => store((latest) => withAiSuggestion(latest, next))}
        />
      ))}
    </div>
  )
}

interface SuggestionEditorProps {
  suggestion: AiSuggestion
  /**
   * Counted from 1 and used only for the visible title. The built-in text is looked up by the
   * suggestion's id, so the order may change without mixing up defaults.
   */
  position: number
  onSave: (suggestion: AiSuggestion) => Promise<void>
}

function SuggestionEditor({ suggestion, position, onSave }: SuggestionEditorProps) {
  const id = useId()
  // Just the two texts that can be typed. The other members stay on the suggestion and are spread
  // back in when it is saved.
  const stored = { label: suggestion.label, instruction: suggestion.instruction }
  const { typed, type, isBusy, message, cancel, store, storeBeside, reset, undo } = useTextSave<
    AiSuggestion,
    typeof stored
  >(suggestion, onSave)
  // The fallback is for the pair as a whole, so a draft has to hold both texts.
  const { label, instruction } = typed ?? stored
  // Fills in the field that was not edited. Typing only in the instruction still gives a draft
  // with the current label; handing on the bare part would leave the label undefined.
  const change = (part: Partial<typeof stored>) => type({ label, instruction, ...part })
  const builtIn = aiSuggestionDefault(suggestion.id)
  const isNewer = hasNewerSuggestionDefault(suggestion)
  // Compares texts instead of asking whether a draft exists, so typing a letter and deleting it
  // again counts as no change.
  const isDirty = label !== suggestion.label || instruction !== suggestion.instruction
  const { noteFocus } = useLeaveGuard(isDirty, UNSAVED_SUGGESTION)
  // Follows the typed text, so the note reacts before anything is saved. One missing part is
  // enough, and spaces alone count as missing.
  const isHidden = label.trim() === '' || instruction.trim() === ''

  // Being hidden comes before being modified: a slot whose name was cleared says so even when it
  // is also modified. The other two sentences go by the stored flag, so unsaved typing does not
  // switch them.
  function note() {
    if (isHidden) {
      return 'This slot is hidden in the AI assist window until it has a name and an instruction.'
    }
    return suggestion.userModified
      ? 'Modified. Reset puts the built-in suggestion back.'
      : 'This is the built-in suggestion.'
  }

  // Keeping one's text stores the suggestion as it was last saved with only defaultVersion
  // replaced, so unsaved typing is not part of that save. Using the new default and Reset both
  // store resetAiSuggestion's result and differ only in the message.
  return (
    <fieldset aria-labelledby={id} onFocusCapture={noteFocus} className="mt-4 min-w-0">
      <p className="flex items-center gap-2 font-medium">
        <span id={id}>Suggestion {position}</span>
        <Markers isModified={suggestion.userModified} isNewer={isNewer} />
      </p>
      {isNewer && (
        <NewerDefault
          text={`A newer default is available: “${builtIn.label}”, ${builtIn.instruction} Your text is kept until you choose.`}
          isBusy={isBusy}
          onUse={() => reset(resetAiSuggestion(suggestion), 'Now using the new default.')}
          onKeep={() =>
            storeBeside(
              { ...suggestion, defaultVersion: AI_INSTRUCTIONS_DEFAULT_VERSION },
              'Kept your text.',
            )
          }
        />
      )}
      <div className="mt-2 flex flex-wrap gap-2.5">
        <div className="flex basis-46 flex-col gap-1.5">
          <Label htmlFor={`${id}-label`}>Name on the button</Label>
          <Input
            id={`${id}-label`}
            autoComplete="off"
            maxLength={AI_SUGGESTION_LABEL_MAX}
            value={label}
            onChange={(event) => change({ label: event.target.value })}
          />
        </div>
        <div className="flex min-w-0 flex-1 basis-70 flex-col gap-1.5">
          <Label htmlFor={`${id}-instruction`}>Instruction sent</Label>
          <Input
            id={`${id}-instruction`}
            autoComplete="off"
            maxLength={AI_SUGGESTION_INSTRUCTION_MAX}
            value={instruction}
            onChange={(event) => change({ instruction: event.target.value })}
          />
        </div>
      </div>
      <div className="mt-2 flex flex-wrap items-center gap-2">
        <p className="min-w-0 flex-1 basis-60 text-caption text-text-3">{note()}</p>
        <EditButtons
          isDirty={isDirty}
          isModified={suggestion.userModified}
          isBusy={isBusy}
          message={message}
          undo={undo}
          onSave={() => store({ ...suggestion, label, instruction }, 'Saved.')}
          onCancel={cancel}
          onReset={() => reset(resetAiSuggestion(suggestion), 'Reset to the built-in suggestion.')}
        />
      </div>
    </fieldset>
  )
}

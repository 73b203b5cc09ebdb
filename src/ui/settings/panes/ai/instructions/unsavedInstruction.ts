import { guardForms, type LeaveQuestion } from '../../../../foundation/state/unsavedForms.ts'

export const UNSAVED_INSTRUCTION = question('instruction')
export const UNSAVED_SUGGESTION = question('suggestion')

/** Shows another instruction once the text of this one is settled. */
export function guardInstruction(proceed: () => void) {
  guardForms((form) => form.question === UNSAVED_INSTRUCTION, proceed)
}

/** Shows the instructions of another provider, which may come without the suggestions. */
export function guardInstructions(proceed: () => void) {
  const questions = [UNSAVED_INSTRUCTION, UNSAVED_SUGGESTION]
  guardForms((form) => questions.includes(form.question), proceed)
}

function question(what: string): LeaveQuestion {
  return {
    title: 'Discard your changes?',
    text: `You'll lose what you've changed in this ${what}. Keep editing to go back and save.`,
    discardLabel: 'Discard Changes',
  }
}

import type { LeaveQuestion } from '../../../../foundation/state/unsavedForms.ts'

/** Choosing another instruction drops what is typed; going elsewhere asks. */
export const UNSAVED_INSTRUCTION: LeaveQuestion = {
  title: 'Discard your changes?',
  text: "You'll lose what you've changed in this instruction. Keep editing to go back and save.",
  discardLabel: 'Discard Changes',
}

import { QuestionDialog } from '../foundation/controls/QuestionDialog.tsx'
import { useLastShown } from '../foundation/useLastShown.ts'
import { useRequest } from '../foundation/useRequest.ts'
import type { UsersLeft } from '../library/entries/usedBy.ts'
import { LossWarning } from '../library/removing/UseWarning.tsx'
import type { Question } from './archiveTexts.ts'

export interface AskedQuestion extends Question {
  /** What fails here is shown in the dialog, which then stays open. */
  onConfirm: () => Promise<unknown>
  /** Of what is deleted. */
  users?: UsersLeft
}

interface ConfirmDialogProps {
  /** Null while nothing is asked. */
  question: AskedQuestion | null
  onClose: () => void
}

/** Asks before the archive deletes something, and stays until that is done. */
export function ConfirmDialog({ question, onClose }: ConfirmDialogProps) {
  const { shown, round } = useLastShown(question)
  if (shown === null) return null
  return <Asked key={round} question={shown} open={question !== null} onClose={onClose} />
}

interface AskedProps {
  question: AskedQuestion
  open: boolean
  onClose: () => void
}

function Asked({ question, open, onClose }: AskedProps) {
  const { run, running, problem } = useRequest()
  return (
    <QuestionDialog
      open={open}
      title={question.title}
      onCancel={() => running || onClose()}
      confirmLabel={question.confirmLabel}
      onConfirm={() => run(() => question.onConfirm().then(onClose))}
      busy={running}
      problem={problem}
    >
      {question.text}
      {question.users && <LossWarning {...question.users} />}
    </QuestionDialog>
  )
}

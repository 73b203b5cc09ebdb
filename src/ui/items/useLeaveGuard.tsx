import { type ReactElement, useState } from 'react'
import { QuestionDialog } from '../foundation/controls/QuestionDialog.tsx'

interface LeaveQuestion {
  title: string
  text: string
  discardLabel: string
}

interface LeaveGuard {
  /** Does what would lose the edits: at once when there are none, else if the person agrees. */
  guardNavigation: (proceed: () => void) => void
  /** For the pane to place among its views. */
  leaveQuestion: ReactElement
}

export function useLeaveGuard(
  hasEdits: boolean,
  { title, text, discardLabel }: LeaveQuestion,
): LeaveGuard {
  const [pending, setPending] = useState<{ proceed: () => void } | null>(null)
  return {
    guardNavigation(proceed) {
      if (hasEdits) setPending({ proceed })
      else proceed()
    },
    leaveQuestion: (
      <QuestionDialog
        open={pending !== null}
        title={title}
        cancelLabel="Keep Editing"
        onCancel={() => setPending(null)}
        confirmLabel={discardLabel}
        onConfirm={() => {
          setPending(null)
          pending?.proceed()
        }}
      >
        {text}
      </QuestionDialog>
    ),
  }
}

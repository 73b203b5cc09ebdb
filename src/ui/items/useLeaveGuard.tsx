import { type ReactElement, useState } from 'react'
import { QuestionDialog } from '../foundation/controls/QuestionDialog.tsx'
import { useLastShown } from '../foundation/useLastShown.ts'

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
  const { round } = useLastShown(pending)
  return {
    guardNavigation(proceed) {
      if (hasEdits) setPending({ proceed })
      else proceed()
    },
    leaveQuestion: (
      <QuestionDialog
        // Asked again while the last question still fades out, it must not fade with it.
        key={round}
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

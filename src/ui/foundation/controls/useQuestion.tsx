import { type ReactNode, useState } from 'react'
import { useLastShown } from '../useLastShown.ts'
import { QuestionDialog } from './QuestionDialog.tsx'

export interface Question {
  title: string
  text?: ReactNode
  confirmLabel: string
  /** False where the answer loses nothing. */
  harmful?: boolean
}

/** Asks in the middle of an action, which goes on with the answer. */
export function useQuestion() {
  const [asked, setAsked] = useState<(Question & { answer: (yes: boolean) => void }) | null>(null)
  const { shown } = useLastShown(asked)
  function answer(yes: boolean) {
    asked?.answer(yes)
    setAsked(null)
  }
  return {
    ask(question: Question): Promise<boolean> {
      const { promise, resolve } = Promise.withResolvers<boolean>()
      setAsked({ ...question, answer: resolve })
      return promise
    },
    /** To be drawn by whoever asks. */
    questionDialog: shown && (
      <QuestionDialog
        open={asked !== null}
        title={shown.title}
        confirmLabel={shown.confirmLabel}
        harmful={shown.harmful ?? true}
        onCancel={() => answer(false)}
        onConfirm={() => answer(true)}
      >
        {shown.text}
      </QuestionDialog>
    ),
  }
}

import { useEffect } from 'react'
import { useQuestion } from '../foundation/controls/useQuestion.tsx'
import { isWorkRunning } from '../foundation/runningWork.ts'
import { addLateForms, guardClosing } from '../foundation/state/lateQuestions.ts'
import { useLatestCallback } from '../foundation/useLatestCallback.ts'

/**
 * Closing the window asks about unsaved work, like every other way out of a screen, and about what isn't
 * finished, such as a download or an import. Gives the question to be drawn.
 */
export function useCloseGuard() {
  const { ask, questionDialog } = useQuestion()
  const mayStopWork = useLatestCallback(() =>
    ask({
      title: 'Close before it’s finished?',
      text: 'A download, export, import or restore is still running. If you close Brindlewick now, you’ll have to start it again.',
      confirmLabel: 'Close anyway',
    }),
  )
  useEffect(() => {
    window.addEventListener('beforeunload', guardPage)
    const removeWork = addLateForms({ wereUsed: isWorkRunning, mayClose: mayStopWork })
    return () => {
      window.removeEventListener('beforeunload', guardPage)
      removeWork()
    }
  }, [mayStopWork])
  return questionDialog
}

/** The person has answered all questions. */
let isSettled = false

function guardPage(event: BeforeUnloadEvent) {
  if (isSettled) return
  let mayLeave = false
  let isStaying = false
  guardClosing(() => {
    isSettled = isStaying
    if (isStaying) window.brindleWick?.closeWindow()
    else mayLeave = true
  })
  if (mayLeave) return
  // The question now stands in the page.
  isStaying = true
  event.preventDefault()
}

import { useEffect } from 'react'
import { useQuestion } from '../foundation/controls/useQuestion.tsx'
import { addLateForms, askLateForms } from '../foundation/state/lateQuestions.ts'
import { guardWindow } from '../foundation/state/unsavedForms.ts'
import { useLatestCallback } from '../foundation/useLatestCallback.ts'

/**
 * Closing the window asks about unsaved work, like every other way out of a screen, and about files that
 * are still being downloaded. Gives the question to be drawn.
 */
export function useCloseGuard() {
  const { ask, questionDialog } = useQuestion()
  const mayStopDownloads = useLatestCallback(() =>
    ask({
      title: 'Close while a download is running?',
      text: 'What isn’t downloaded yet won’t be saved.',
      confirmLabel: 'Close anyway',
    }),
  )
  useEffect(() => {
    window.addEventListener('beforeunload', guardPage)
    const wereUsed = () => Boolean(window.brindleWick?.downloadsRunning)
    const removeDownloads = addLateForms({ wereUsed, mayClose: mayStopDownloads })
    return () => {
      window.removeEventListener('beforeunload', guardPage)
      removeDownloads()
    }
  }, [mayStopDownloads])
  return questionDialog
}

/** The person has answered all questions. */
let isSettled = false

function guardPage(event: BeforeUnloadEvent) {
  if (isSettled) return
  let mayLeave = false
  let isStaying = false
  function close() {
    isSettled = true
    window.brindleWick?.closeWindow()
  }
  guardWindow(() => {
    const late = askLateForms()
    if (late) void late.then((mayClose) => mayClose && close())
    else if (isStaying) close()
    else mayLeave = true
  })
  if (mayLeave) return
  // The question now stands in the page.
  isStaying = true
  event.preventDefault()
}

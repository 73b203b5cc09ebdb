import { useEffect } from 'react'
import { askLateForms } from '../foundation/state/lateQuestions.ts'
import { guardWindow } from '../foundation/state/unsavedForms.ts'

/** Closing the window asks about unsaved work, like every other way out of a screen. */
export function useCloseGuard() {
  useEffect(() => {
    window.addEventListener('beforeunload', guardPage)
    return () => window.removeEventListener('beforeunload', guardPage)
  }, [])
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

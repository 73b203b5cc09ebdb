import { useEffect } from 'react'
import { guardWindow } from '../foundation/state/unsavedForms.ts'

/** Closing the window asks about unsaved work, like every other way out of a screen. */
export function useCloseGuard() {
  useEffect(() => {
    window.addEventListener('beforeunload', guardPage)
    return () => window.removeEventListener('beforeunload', guardPage)
  }, [])
}

function guardPage(event: BeforeUnloadEvent) {
  let mayLeave = false
  let isStaying = false
  guardWindow(() => {
    mayLeave = true
    if (isStaying) window.brindleWick?.closeWindow()
  })
  if (mayLeave) return
  // The question now stands in the page.
  isStaying = true
  event.preventDefault()
}

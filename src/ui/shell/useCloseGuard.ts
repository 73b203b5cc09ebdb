import { useEffect, useEffectEvent } from 'react'
import { useNavigation } from '../foundation/state/useNavigation.tsx'

/** Closing the window asks about unsaved work, like every other way out of a screen. */
export function useCloseGuard() {
  const { guardCurrentScreen } = useNavigation()

  const guardPage = useEffectEvent((event: BeforeUnloadEvent) => {
    let mayLeave = false
    let isStaying = false
    guardCurrentScreen(() => {
      mayLeave = true
      if (isStaying) window.brindleWick?.closeWindow()
    })
    if (mayLeave) return
    // The question now stands in the page.
    isStaying = true
    event.preventDefault()
  })

  useEffect(() => {
    window.addEventListener('beforeunload', guardPage)
    return () => window.removeEventListener('beforeunload', guardPage)
  }, [])
}

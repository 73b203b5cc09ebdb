/**
 * Small forms inside a pane (a comment, a result) hold text of their own. What would take the
 * pane away goes through here first, so that their text isn't lost unasked.
 */

import { useEffect, useEffectEvent } from 'react'

type Guard = (proceed: () => void) => void

const guards = new Set<Guard>()

/** For a form with a leave guard: it is asked for as long as the form is shown. */
export function useDraftGuard(guardNavigation: Guard) {
  const ask = useEffectEvent(guardNavigation)
  useEffect(() => {
    const guard: Guard = (proceed) => ask(proceed)
    guards.add(guard)
    return () => {
      guards.delete(guard)
    }
  }, [])
}

/** Goes on at once when no form holds text, else when the person has let go of it. */
export function guardDrafts(proceed: () => void) {
  const askAll = [...guards].reduceRight<() => void>((next, guard) => () => guard(next), proceed)
  askAll()
}

import { useEffect, useState } from 'react'

const IDLE_WITHIN_MS = 500

/**
 * How many of a list's entries to draw where each takes a while: those in sight first, then more at a time in
 * idle moments, so that nobody has to wait for them. Once all are there, new ones come at once. Without a
 * `total`, the list is still to come.
 */
export function useShownCount(total: number | undefined, first: number, more: number): number {
  const [count, setCount] = useState(first)
  useEffect(() => {
    if (total === undefined || count === Number.POSITIVE_INFINITY) return
    const next = count + more
    const show = () => setCount(next < total ? next : Number.POSITIVE_INFINITY)
    const request = requestIdleCallback(show, { timeout: IDLE_WITHIN_MS })
    return () => cancelIdleCallback(request)
  }, [count, total, more])
  return count
}

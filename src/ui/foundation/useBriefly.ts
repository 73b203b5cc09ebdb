import { useEffect, useState } from 'react'

const SHOWN_MS = 1500

/** For a control that says for a moment what it has done. */
export function useBriefly() {
  const [since, setSince] = useState<number | null>(null)
  useEffect(() => {
    if (since === null) return
    const timer = setTimeout(() => setSince(null), SHOWN_MS)
    return () => clearTimeout(timer)
  }, [since])
  return { shown: since !== null, show: () => setSince(Date.now()) }
}

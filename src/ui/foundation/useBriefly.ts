import { useEffect, useState } from 'react'
import { announce } from './announce.ts'

const SHOWN_MS = 1500

/**
 * For a control that shows for a moment what it has done. `words` tell it to a screen reader; empty
 * where a message says it.
 */
export function useBriefly(words: string) {
  const [since, setSince] = useState<number | null>(null)
  useEffect(() => {
    if (since === null) return
    const timer = setTimeout(() => setSince(null), SHOWN_MS)
    return () => clearTimeout(timer)
  }, [since])
  function show() {
    setSince(Date.now())
    announce(words)
  }
  return { shown: since !== null, show }
}

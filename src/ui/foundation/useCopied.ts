import { useEffect, useState } from 'react'

const SHOWN_MS = 1500

/** For a copy control that reads "Copied" for a moment. */
export function useCopied() {
  const [copiedAt, setCopiedAt] = useState<number | null>(null)
  useEffect(() => {
    if (copiedAt === null) return
    const timer = setTimeout(() => setCopiedAt(null), SHOWN_MS)
    return () => clearTimeout(timer)
  }, [copiedAt])
  return { copied: copiedAt !== null, showCopied: () => setCopiedAt(Date.now()) }
}

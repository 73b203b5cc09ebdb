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
  const showCopied = () => setCopiedAt(Date.now())
  return {
    copied: copiedAt !== null,
    showCopied,
    /** Copies it as it stands; where the clipboard refuses, nothing is shown. */
    copyText: (text: string) => navigator.clipboard.writeText(text).then(showCopied, () => {}),
  }
}

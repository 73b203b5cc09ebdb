import { useState } from 'react'

/**
 * What a dialog is about, and still what it was about while it fades out. As a `key`, `round`
 * makes the dialog start afresh each time it opens, also when it is about the same again.
 */
export function useLastShown<Subject>(subject: Subject | null) {
  const [last, setLast] = useState({ shown: subject, isOpen: subject !== null, round: 0 })
  if (subject === (last.isOpen ? last.shown : null)) return last
  const next =
    subject === null
      ? { ...last, isOpen: false }
      : { shown: subject, isOpen: true, round: last.round + 1 }
  setLast(next)
  return next
}

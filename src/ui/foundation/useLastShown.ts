import { useState } from 'react'

/**
 * What a dialog is about, and still what it was about while it fades out. As a `key`, `round`
 * makes the dialog start afresh with each new subject.
 */
export function useLastShown<Subject>(subject: Subject | null) {
  const [last, setLast] = useState({ shown: subject, round: 0 })
  if (subject === null || subject === last.shown) return last
  const next = { shown: subject, round: last.round + 1 }
  setLast(next)
  return next
}

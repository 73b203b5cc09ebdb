import { useReducer } from 'react'

interface Edits<Fields> {
  edits: Partial<Fields>
  /** As each of them stood when the person began to change it. */
  before: Partial<Fields>
}

/**
 * A stored item in a form. Only what the person changes is theirs, and saved: all else follows the
 * item, which an AI app or another computer may change meanwhile.
 */
export function useEdits<Fields extends object>(stored: Fields) {
  const [{ edits, before }, change] = useReducer(
    ({ edits, before }: Edits<Fields>, change: Partial<Fields>): Edits<Fields> => {
      const fields = Object.keys(change) as (keyof Fields)[]
      const now = Object.fromEntries(fields.map((field) => [field, stored[field]]))
      return { edits: { ...edits, ...change }, before: { ...(now as Partial<Fields>), ...before } }
    },
    { edits: {}, before: {} },
  )
  return {
    draft: { ...stored, ...edits },
    edits,
    change,
    /** Whether saving would put the person's own in the place of what somebody else has written. */
    wouldReplace: (field: keyof Fields) =>
      field in edits && ![before[field], edits[field]].includes(stored[field]),
  }
}

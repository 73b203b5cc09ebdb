/** What a form holds of a stored item: only what the person changes is theirs, all else follows the item. */
import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { sameValue } from '../../../shared/saves/sameValue.ts'
import { sameTags } from '../editTags.ts'

export interface Edits<Draft> {
  /** As it stands in the form. */
  draft: Draft
  /** As each thing in it was when the person began to change it. */
  began: Draft
}

export function startEdits<Draft>(stored: Draft): Edits<Draft> {
  return { draft: stored, began: stored }
}

/** Takes in what an AI app or another computer has made of the item. */
export function followStored<Draft>({ draft, began }: Edits<Draft>, stored: Draft): Edits<Draft> {
  if (sameValue(draft, began) || sameValue(draft, stored)) return startEdits(stored)
  if (!isPlainObject(draft) || !isPlainObject(began) || !isPlainObject(stored)) {
    return { draft, began }
  }
  const fields = Object.keys({ ...draft, ...stored }).map((field) => {
    const followed = followStored({ draft: draft[field], began: began[field] }, stored[field])
    return [field, followed] as const
  })
  const all = (part: keyof Edits<Draft>) =>
    Object.fromEntries(fields.map(([field, followed]) => [field, followed[part]])) as Draft
  return { draft: all('draft'), began: all('began') }
}

/** Whether nothing in the form would be lost. The order of tags doesn't count. */
export function isUntouched<Draft extends object>({ draft, began }: Edits<Draft>): boolean {
  return (Object.keys(draft) as (keyof Draft)[]).every((field) => {
    const [now, before] = [draft[field], began[field]]
    const areTags = field === 'tags' && Array.isArray(now) && Array.isArray(before)
    return areTags ? sameTags(now, before) : sameValue(now, before)
  })
}

import { cutText } from '../../../shared/cutText.ts'

/** Where a version differs from the one before it, with a little of the text around. */
interface ChangedPlace {
  lead: string
  /** Only where nothing has come in its place. */
  removed: string
  added: string
  rest: string
}

const LEAD_LENGTH = 60
const SHOWN_LENGTH = 240

/** Null where nothing differs. */
export function changedPlace(before: string, after: string): ChangedPlace | null {
  if (before === after) return null
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start += 1
  let tail = 0
  while (tail < shorter - start && before.at(-1 - tail) === after.at(-1 - tail)) tail += 1

  // Whole words are easier to read.
  let end = after.length - tail
  const isLetter = (text: string, index: number) => /\S/.test(text.charAt(index))
  if (isLetter(after, end - 1) || isLetter(before, before.length - tail - 1)) {
    end = wordEnd(after, end)
  }
  if (isLetter(after, start) || isLetter(before, start)) start = wordStart(after, start)
  const from = start > 2 * LEAD_LENGTH ? wordStart(after, start - LEAD_LENGTH) : 0
  const added = after.slice(start, end)
  const removed = before.slice(start, before.length - (after.length - end))
  return {
    lead: (from > 0 ? '…' : '') + after.slice(from, start),
    removed: added.trim() === '' ? shortened(removed) : '',
    added: shortened(added),
    rest: shortened(after.slice(end)),
  }
}

/** Some scripts set no spaces between words. */
const LONGEST_WORD = 30

function wordStart(text: string, index: number): number {
  const [part] = /\S*$/.exec(text.slice(Math.max(0, index - LONGEST_WORD), index))!
  if (part.length < LONGEST_WORD) return index - part.length
  return splitsPair(text, index) ? index - 1 : index
}

function wordEnd(text: string, index: number): number {
  const [part] = /^\S*/.exec(text.slice(index, index + LONGEST_WORD))!
  if (part.length < LONGEST_WORD) return index + part.length
  return splitsPair(text, index) ? index + 1 : index
}

function splitsPair(text: string, index: number): boolean {
  return /^[\uDC00-\uDFFF]/.test(text.slice(index, index + 1))
}

function shortened(text: string): string {
  return text.length > SHOWN_LENGTH ? `${cutText(text, SHOWN_LENGTH)}…` : text
}

/** What a version has changed in the text of the one before it: its lines, and the words in them. */

import { cutText } from '../../../shared/cutText.ts'
import { type DiffLine, diffLines, diffParts } from '../../assist/rewrite/lineDiff.ts'

/** A stretch of text that stayed, came or went. */
export type TextPart = DiffLine

/**
 * Both texts in one, from the first sign to the last: without what was removed, it is the new one. Empty
 * where nothing that shows differs.
 */
export function textChanges(before: string, after: string): TextPart[] {
  const parts: TextPart[] = []
  let [removed, added]: [string[], string[]] = [[], []]
  function addLines(lines: readonly TextPart[]) {
    const areKept = [parts, lines].every((some) => some.some(({ kind }) => kind !== 'removed'))
    if (parts.length > 0) add(parts, areKept ? 'same' : 'removed', '\n')
    for (const { kind, text } of lines) add(parts, kind, text)
  }
  function addChanged() {
    if (removed.length + added.length === 0) return
    const words = changedWords(removed.join('\n'), added.join('\n'))
    // What has nothing left of the old line stands below it.
    if (words.some(({ kind }) => kind === 'same')) addLines(words)
    else for (const line of words) addLines([line])
    ;[removed, added] = [[], []]
  }
  for (const line of diffLines(before, after)) {
    if (line.kind === 'removed') removed.push(line.text)
    else if (line.kind === 'added') added.push(line.text)
    else {
      addChanged()
      addLines([line])
    }
  }
  addChanged()
  return parts.some(({ kind, text }) => kind !== 'same' && text.trim() !== '') ? parts : []
}

/** A stretch that was replaced, and what stays after it. */
interface Replaced {
  removed: string
  added: string
  rest: string
}

const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' })
const wordsOf = (text: string) => Array.from(segmenter.segment(text), ({ segment }) => segment)

function changedWords(before: string, after: string): TextPart[] {
  const found: Replaced[] = [{ removed: '', added: '', rest: '' }]
  for (const { kind, text } of diffParts(wordsOf(before), wordsOf(after))) {
    const last = found.at(-1)!
    if (kind === 'same') last.rest += text
    else if (last.rest === '') last[kind] += text
    else found.push({ removed: '', added: '', rest: '', [kind]: text })
  }
  const parts: TextPart[] = []
  for (const { removed, added, rest } of withoutScraps(found)) {
    add(parts, 'removed', removed)
    add(parts, 'added', added)
    add(parts, 'same', rest)
  }
  return parts
}

/** In a sentence that is written anew, a blank or an "a" that both have only disturbs. */
function withoutScraps([first, ...others]: Replaced[]): Replaced[] {
  const kept = [first!]
  for (const next of others) {
    const last = kept.at(-1)!
    const room = Math.min(sizeOf(last), sizeOf(next))
    if (room > 0 && (last.rest.trim() === '' || last.rest.length * 4 < room)) {
      last.removed += last.rest + next.removed
      last.added += last.rest + next.added
      last.rest = next.rest
    } else kept.push(next)
  }
  return kept
}

const sizeOf = ({ removed, added }: Replaced) => Math.max(removed.length, added.length)

function add(parts: TextPart[], kind: TextPart['kind'], text: string) {
  const last = parts.at(-1)
  if (last?.kind === kind) last.text += text
  else if (text !== '') parts.push({ kind, text })
}

const AROUND_LENGTH = 60
const CHANGE_LENGTH = 240

/** Every change, with a little of the text around it. */
export function shortChanges(parts: readonly TextPart[]): TextPart[] {
  return parts.map(({ kind, text }, index) => {
    if (kind !== 'same') {
      if (text.length <= CHANGE_LENGTH) return { kind, text }
      return { kind, text: `${cutText(text, CHANGE_LENGTH)}…${text.endsWith('\n') ? '\n' : ''}` }
    }
    const shown = shortened(text, index > 0, index < parts.length - 1)
    // Blank lines would take the room of words.
    return { kind, text: shown.replace(/\n\s*\n/g, '\n') }
  })
}

/** Keeps what stands next to a change, in whole words where it has any. */
function shortened(text: string, keepsStart: boolean, keepsEnd: boolean): string {
  if (text.length <= 2 * AROUND_LENGTH) return text
  const start = cutText(text, AROUND_LENGTH).replace(/\s\S{0,20}$/, '')
  const end = text.slice(-AROUND_LENGTH).replace(/^(?:\S{0,20}\s|[\uDC00-\uDFFF])/, '')
  return `${keepsStart ? `${start} ` : ''}…${keepsEnd ? ` ${end}` : ''}`
}

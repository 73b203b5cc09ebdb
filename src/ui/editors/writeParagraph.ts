import { escapeTextForGrammar } from './escapeText.ts'
import { BOLD, ITALIC, type MarkedText, readInline } from './textGrammar.ts'
import { joinSpans, type Span, verbatimParts } from './verbatim.ts'

const SIGNS = new Map([
  [BOLD, '**'],
  [ITALIC, '*'],
])

interface Paragraph {
  text: string
  /** What is written as it is. */
  verbatim: Span[]
}

/**
 * Writes a paragraph as markdown, and gives the marks that it reads back with. Not every
 * mark can be written: none in a fence or on half a variable, none on a space at its edge,
 * and none that begins with a bracket right behind a letter.
 */
export function writeParagraph({ text, marks: given }: MarkedText) {
  const marks = given.slice()
  const isCut = (position: number) => marks[position] !== marks[position - 1]
  const { tokens, code, spans } = verbatimParts(text, false, isCut)
  for (const { start, end } of code) marks.fill(0, start, end)
  for (const { start, end } of joinSpans([...tokens, ...spans])) marks.fill(marks[start], start, end)
  trimSpaces(text, marks)
  const paragraph = { text, verbatim: joinSpans([...tokens, ...code, ...spans]) }

  let markdown = ''
  for (let start = 0, end = 0; start < text.length; start = end) {
    const isMarked = marks[start] !== 0
    while (end < text.length && (marks[end] !== 0) === isMarked) end += 1
    const write = isMarked ? writeMarked : writeRange
    markdown += write(paragraph, marks, { start, end }, markdown.at(-1) ?? '')
  }
  return { markdown, marks }
}

/** Writes a marked stretch with as many of its marks as read back; drops the others. */
function writeMarked(paragraph: Paragraph, marks: Uint8Array, range: Span, before: string): string {
  const { start, end } = range
  const attempts = [
    () => {},
    () => trimSigns(paragraph, marks, range),
    () => marks.subarray(start, end).forEach((mark, index) => (marks[start + index] = mark & BOLD)),
  ]
  for (const simplify of attempts) {
    simplify()
    const markdown = writeRange(paragraph, marks, range, before)
    if (readsBack(paragraph.text, marks, range, markdown, before)) return markdown
  }
  marks.fill(0, start, end)
  return writeRange(paragraph, marks, range, before)
}

function readsBack(
  text: string,
  marks: Uint8Array,
  { start, end }: Span,
  markdown: string,
  before: string,
): boolean {
  // Only the kind of the neighbouring characters matters, and these mean nothing themselves.
  const left = before && alike(before)
  const right = end < text.length ? alike(text[end]) : ''
  const read = readInline(left + markdown + right)
  return (
    read.text === left + text.slice(start, end) + right &&
    marks.subarray(start, end).every((mark, index) => mark === read.marks[left.length + index])
  )
}

function alike(character: string): string {
  if (/\s/.test(character)) return ' '
  return /[\p{P}\p{S}]/u.test(character) ? '.' : 'x'
}

function writeRange(
  { text, verbatim }: Paragraph,
  marks: Uint8Array,
  { start, end }: Span,
  before: string,
): string {
  const ahead = verbatim.filter((span) => span.end > start && span.start < end)
  const open: number[] = []
  let markdown = ''
  for (let position = start, next = start; position < end; position = next) {
    markdown += switchMarks(open, marks, position, end)
    while (ahead[0]?.end <= position) ahead.shift()
    const isVerbatim = ahead[0]?.start <= position
    const limit = Math.min(end, ahead[0]?.[isVerbatim ? 'end' : 'start'] ?? end)
    next = position + 1
    while (next < limit && marks[next] === marks[position]) next += 1

    const piece = text.slice(position, next)
    const last = markdown.at(-1) ?? before
    const after = marks[position] === (marks[next] ?? 0) ? (text[next] ?? '') : '*'
    markdown += isVerbatim
      ? piece
      : escapeTextForGrammar(piece, last === '' || last === '\n', last, after)
  }
  return markdown + switchMarks(open, marks, end, end)
}

/** The signs between two characters: closes what ends here, then opens what begins. */
function switchMarks(open: number[], marks: Uint8Array, position: number, end: number): string {
  const wanted = position < end ? marks[position] : 0
  let signs = ''
  while (open.some((mark) => !(wanted & mark))) signs += SIGNS.get(open.pop()!)

  function lengthOf(mark: number) {
    let last = position
    while (last < end && marks[last] & mark) last += 1
    return last
  }
  const opening = [BOLD, ITALIC].filter((mark) => wanted & mark && !open.includes(mark))
  // What lasts longer goes around the other.
  for (const mark of opening.toSorted((a, b) => lengthOf(b) - lengthOf(a))) {
    open.push(mark)
    signs += SIGNS.get(mark)
  }
  return signs
}

function trimSpaces(text: string, marks: Uint8Array) {
  trimMarks(
    marks,
    { start: 0, end: text.length },
    (start) => (/\s/.test(text[start]) ? 1 : 0),
    (end) => (/\s/.test(text[end - 1]) ? 1 : 0),
  )
}

/** Takes marks off signs that stand beside a letter: there, markdown knows no bold or italic. */
function trimSigns({ text, verbatim }: Paragraph, marks: Uint8Array, range: Span) {
  const letter = '[^\\s\\p{P}\\p{S}]'
  const letterBefore = new RegExp(`${letter}$`, 'u')
  const letterAfter = new RegExp(`^${letter}`, 'u')
  trimMarks(
    marks,
    range,
    (start) => {
      if (!letterBefore.test(text.slice(Math.max(start - 2, 0), start))) return 0
      const whole = verbatim.find((span) => span.start === start)
      if (whole) return whole.end - start
      return /^[\p{P}\p{S}]/u.exec(text.slice(start, start + 2))?.[0].length ?? 0
    },
    (end) => {
      if (!letterAfter.test(text.slice(end, end + 2))) return 0
      const whole = verbatim.find((span) => span.end === end)
      if (whole) return end - whole.start
      return /[\p{P}\p{S}]$/u.exec(text.slice(Math.max(end - 2, 0), end))?.[0].length ?? 0
    },
  )
}

/** Shortens every marked stretch by what the two functions give for its present ends. */
function trimMarks(
  marks: Uint8Array,
  range: Span,
  cutAtStart: (start: number) => number,
  cutAtEnd: (end: number) => number,
) {
  for (const mark of [BOLD, ITALIC]) {
    for (let start = range.start, next = start; start < range.end; start = next) {
      next = start + 1
      if (!(marks[start] & mark)) continue
      while (next < range.end && marks[next] & mark) next += 1
      let end = next
      const clear = (from: number, to: number) => {
        for (let position = from; position < to; position += 1) marks[position] &= ~mark
      }
      for (let cut = cutAtStart(start); cut > 0 && start < end; cut = cutAtStart(start)) {
        clear(start, start + cut)
        start += cut
      }
      for (let cut = cutAtEnd(end); cut > 0 && start < end; cut = cutAtEnd(end)) {
        clear(end - cut, end)
        end -= cut
      }
    }
  }
}

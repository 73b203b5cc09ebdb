import { escapeTextForGrammar } from './escapeText.ts'
import { BOLD, ITALIC, type MarkedText, readInline } from './textGrammar.ts'
import { joinSpans, renderedBlocks, type Span, verbatimParts } from './verbatim.ts'

type Signs = { [mark: number]: string }
const SIGNS: Signs = { [BOLD]: '**', [ITALIC]: '*' }
// Beside each other, stars of two kinds can be read in more than one way.
const OTHER_SIGNS: Signs[] = [
  { [BOLD]: '**', [ITALIC]: '_' },
  { [BOLD]: '__', [ITALIC]: '*' },
]

interface Block {
  text: string
  /** What is written as it is. */
  verbatim: Span[]
}

/**
 * Writes a paragraph as markdown, and gives the marks that it reads back with. Not every
 * mark can be written: none in a fence or on half a variable, none on a space at its edge,
 * and none that begins with a bracket right behind a letter.
 */
export function writeParagraph({ text, marks }: MarkedText) {
  const kept = new Uint8Array(text.length)
  let markdown = ''
  for (const { start, end } of renderedBlocks(text)) {
    const written = writeBlock({ text: text.slice(start, end), marks: marks.slice(start, end) })
    markdown += written.markdown
    kept.set(written.marks, start)
  }
  return { markdown, marks: kept }
}

function writeBlock({ text, marks }: MarkedText): { markdown: string; marks: Uint8Array } {
  const isCut = (position: number) => marks[position] !== marks[position - 1]
  const { tokens, code, spans } = verbatimParts(text, false, isCut)
  for (const { start, end } of code) marks.fill(0, start, end)
  for (const { start, end } of joinSpans([...tokens, ...spans]))
    marks.fill(marks[start], start, end)
  trimSpaces(text, marks)
  const block = { text, verbatim: joinSpans([...tokens, ...code, ...spans]) }

  let markdown = ''
  for (let start = 0, end = 0; start < text.length; start = end) {
    const isMarked = marks[start] !== 0
    while (end < text.length && (marks[end] !== 0) === isMarked) end += 1
    const range = { start, end }
    const written = isMarked
      ? writeMarked(block, marks, range, markdown)
      : writeRange(block, marks, range, markdown, SIGNS)
    if (written === null) {
      // Without these marks, other parts may be code.
      simplify(block, marks, range)
      return writeBlock({ text, marks })
    }
    markdown += written
  }
  return { markdown, marks }
}

/** Writes a marked stretch in the first way that reads back the same; null when there is none. */
function writeMarked(block: Block, marks: Uint8Array, range: Span, before: string) {
  for (const signs of [SIGNS, ...OTHER_SIGNS]) {
    const markdown = writeRange(block, marks, range, before, signs)
    if (readsBack(block.text, marks, range, markdown, before)) return markdown
  }
  return null
}

/** Takes off some marks: those on signs right beside a letter, else all italic, else all. */
function simplify(block: Block, marks: Uint8Array, { start, end }: Span) {
  const before = marks.slice(start, end)
  const hasChanged = () => before.some((mark, index) => mark !== marks[start + index])
  trimSigns(block, marks, { start, end })
  for (let index = start; index < end && !hasChanged(); index += 1) marks[index] &= BOLD
  if (!hasChanged()) marks.fill(0, start, end)
}

function readsBack(
  text: string,
  marks: Uint8Array,
  { start, end }: Span,
  markdown: string,
  before: string,
): boolean {
  // Only the kind of the neighbouring characters matters, and these mean nothing themselves.
  const left = before && alike(/.$/su.exec(before)![0])
  const right = end < text.length ? alike(/^./su.exec(text.slice(end, end + 2))![0]) : ''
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
  { text, verbatim }: Block,
  marks: Uint8Array,
  { start, end }: Span,
  before: string,
  signs: Signs,
): string {
  const ahead = verbatim.filter((span) => span.end > start && span.start < end)
  const open: number[] = []
  let markdown = switchMarks(open, marks, { start, end }, signs)
  for (let position = start, next = start; position < end; position = next) {
    while (ahead[0]?.end <= position) ahead.shift()
    const isVerbatim = ahead[0]?.start <= position
    const limit = Math.min(end, ahead[0]?.[isVerbatim ? 'end' : 'start'] ?? end)
    next = position + 1
    while (next < limit && marks[next] === marks[position]) next += 1

    const piece = text.slice(position, next)
    const following = switchMarks(open, marks, { start: next, end }, signs)
    const last = markdown.at(-1) ?? before.at(-1) ?? ''
    const after = following[0] ?? (marks[next] && next === end ? '*' : (text[next] ?? ''))
    markdown += isVerbatim
      ? piece
      : escapeTextForGrammar(piece, last === '' || last === '\n', last, after)
    markdown += following
  }
  return markdown
}

/** The signs before a range: closes what has ended, then opens what begins. */
function switchMarks(open: number[], marks: Uint8Array, { start, end }: Span, signs: Signs) {
  const wanted = start < end ? marks[start] : 0
  let written = ''
  while (open.some((mark) => !(wanted & mark))) written += signs[open.pop()!]

  function endOf(mark: number) {
    let position = start
    while (position < end && marks[position] & mark) position += 1
    return position
  }
  const opening = [BOLD, ITALIC].filter((mark) => wanted & mark && !open.includes(mark))
  // What lasts longer goes around the other.
  for (const mark of opening.toSorted((a, b) => endOf(b) - endOf(a))) {
    open.push(mark)
    written += signs[mark]
  }
  return written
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
function trimSigns({ text, verbatim }: Block, marks: Uint8Array, range: Span) {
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

import { isEastAsian } from './eastAsianEmphasis.ts'
import { escapeTextForGrammar } from './escapeForGrammar.ts'
import { quotedText } from './lineKinds.ts'
import { NO_SIGN } from './literals.ts'
import { bytesAsText, createRoundMemory } from './roundMemory.ts'
import { BOLD, ESCAPED, ITALIC, type MarkedText, readInline } from './textGrammar.ts'
import {
  joinSpans,
  renderedBlocks,
  type Span,
  verbatimParts,
  withWholeTokens,
  withWordsForVariables,
} from './verbatim.ts'

type Signs = { [mark: number]: string }
const SIGNS: Signs = { [BOLD]: '**', [ITALIC]: '*' }
// Beside each other, stars of two kinds can be read in more than one way.
const OTHER_SIGNS: Signs[] = [
  { [BOLD]: '**', [ITALIC]: '_' },
  { [BOLD]: '__', [ITALIC]: '*' },
]

interface Block {
  words: string
  /** What is written as it is. */
  verbatim: Span[]
}

// How a character is written.
const WITH_ESCAPES = 0
const AS_IT_IS = 1
const BEHIND_BACKSLASH = 2

const LIST_BELOW = /\n {0,3}(?:[-+*]|1[.)])[ \t]+\S/

/** A part of a block that is bold or italic throughout, or nowhere. */
interface Stretch extends MarkedText {
  /** How each character is written. */
  ways: Uint8Array
  /** The characters written right before and behind it; "" for none. */
  before: string
  after: string
  isQuoted: boolean
}

/** With each key only one stretch of a text changes. */
export const writtenStretches = createRoundMemory<string>()

/**
 * Writes a paragraph as markdown, and gives the marks that it reads back with. Not every
 * mark can be written: none in a fence or on half a variable, none on a space at its edge,
 * and none that begins with a bracket right behind a letter.
 */
export function writeParagraph(paragraph: MarkedText) {
  const { text, marks } = paragraph
  const kept = new Uint8Array(text.length)
  let markdown = ''
  for (const { start, end } of renderedBlocks(withoutEscaped(paragraph))) {
    const written = writeBlock({ text: text.slice(start, end), marks: marks.slice(start, end) })
    markdown += written.markdown
    kept.set(written.marks, start)
  }
  return { markdown, marks: kept }
}

/** The same text without the meaning of its escaped signs. */
export function withoutEscaped({ text, marks }: MarkedText): string {
  if (marks.every((mark) => !(mark & ESCAPED))) return text
  return Array.from(marks, (mark, index) => (mark & ESCAPED ? NO_SIGN : text[index])).join('')
}

function writeBlock(block: MarkedText): { markdown: string; marks: Uint8Array } {
  const { text, marks } = block
  const signs = withoutEscaped(block)
  const formats = marks.map((mark) => mark & ~ESCAPED)
  const withEscaped = () => formats.map((mark, index) => mark | (marks[index] & ESCAPED))
  const isCut = (position: number) => formats[position] !== formats[position - 1]
  const { tokens, code, spans } = verbatimParts(signs, false, isCut)

  // A list would end the text above it, and so a code span: then there is none. Neither is there
  // where it would hold a backtick that has lost its backslash.
  const lines = withWholeTokens(signs, tokens)
  const broken = spans.find(({ start, end }) => {
    const backticksIn = (text: string) => text.slice(start, end).split('`').length
    const isExposed = signs[start] === '`' && backticksIn(signs) < backticksIn(text)
    return isExposed || LIST_BELOW.test(lines.slice(start, end))
  })
  if (broken) {
    const backticks = /^`*/.exec(signs.slice(broken.start))![0].length
    formats.fill(ESCAPED, broken.start, broken.start + backticks)
    return writeBlock({ text, marks: withEscaped() })
  }

  for (const { start, end } of code) formats.fill(0, start, end)
  for (const { start, end } of joinSpans([...tokens, ...spans]))
    formats.fill(formats[start], start, end)
  trimLayout(text, formats, quoteSigns(lines, formats))
  const isQuoted = quotedText(lines) !== null
  const verbatim = joinSpans([...tokens, ...code, ...spans])
  // To a lone backtick without a backslash, the next one with it would be the end of code.
  const backticks = Array.from(text.matchAll(/`/g), ({ index }) => index)
  const lastEscaped = backticks.findLast((index) => marks[index] & ESCAPED) ?? 0
  const ways = marks.map((mark) => (mark & ESCAPED ? BEHIND_BACKSLASH : WITH_ESCAPES))
  for (const index of backticks) if (index < lastEscaped) ways[index] = BEHIND_BACKSLASH
  for (const { start, end } of verbatim) ways.fill(AS_IT_IS, start, end)

  const words = withWordsForVariables(text, signs)
  let markdown = ''
  let before = ''
  for (let start = 0, end = 0; start < text.length; start = end) {
    const isMarked = formats[start] !== 0
    while (end < text.length && (formats[end] !== 0) === isMarked) end += 1
    const written = writeStretch({
      text: text.slice(start, end),
      marks: formats.subarray(start, end),
      ways: ways.subarray(start, end),
      before,
      after: formats[end] ? '*' : /^.?/su.exec(words.slice(end, end + 2))![0],
      isQuoted,
    })
    if (written === null) {
      // Without these marks, other parts may be code.
      simplify({ words, verbatim }, formats, { start, end })
      return writeBlock({ text, marks: withEscaped() })
    }
    markdown += written
    before = /.$/su.exec(isMarked ? written : words.slice(Math.max(end - 2, 0), end))![0]
  }
  return { markdown, marks: withEscaped() }
}

/** Writes a stretch in the first way that reads back the same; null when there is none. */
function writeStretch(stretch: Stretch): string | null {
  const { text, marks, ways, before, after, isQuoted } = stretch
  const key =
    JSON.stringify([before, after, isQuoted, text]) + bytesAsText(marks) + bytesAsText(ways)
  return writtenStretches.answer(key, () => {
    if (marks[0] === 0) return writeWith(SIGNS, stretch)
    for (const signs of [SIGNS, ...OTHER_SIGNS]) {
      const markdown = writeWith(signs, stretch)
      if (readsBack(markdown, stretch)) return markdown
    }
    return null
  })
}

/** Takes off some marks: those on signs right beside a letter, else all italic, else all. */
function simplify(block: Block, marks: Uint8Array, { start, end }: Span) {
  const before = marks.slice(start, end)
  const hasChanged = () => before.some((mark, index) => mark !== marks[start + index])
  trimSigns(block, marks, { start, end })
  for (let index = start; index < end && !hasChanged(); index += 1) marks[index] &= BOLD
  if (!hasChanged()) marks.fill(0, start, end)
}

function readsBack(markdown: string, stretch: Stretch): boolean {
  const { text, marks, before, after, isQuoted } = stretch
  // Only the kind of the neighbouring characters matters, and these mean nothing themselves.
  const left = (isQuoted ? '> ' : '') + (before && alike(before))
  const right = after && alike(after)
  const read = readInline(left + markdown + right)
  return (
    read.text === left + text + right &&
    marks.every((mark, index) => mark === (read.marks[left.length + index] & ~ESCAPED))
  )
}

function alike(character: string): string {
  if (isEastAsian(character)) return character
  if (/\s/.test(character)) return ' '
  return /[\p{P}\p{S}]/u.test(character) ? '.' : 'x'
}

function writeWith(signs: Signs, { text, marks, ways, before, after }: Stretch): string {
  const open: number[] = []
  let markdown = switchMarks(open, marks, 0, signs)
  let last = markdown.at(-1) ?? before.at(-1) ?? ''
  for (let start = 0, end = 0; start < text.length; start = end) {
    while (marks[end] === marks[start] && ways[end] === ways[start]) end += 1
    const piece = text.slice(start, end)
    const following = switchMarks(open, marks, end, signs)
    let written = piece
    if (ways[start] === BEHIND_BACKSLASH) {
      written = piece.replace(/[\s\S]/g, '\\$&')
    } else if (ways[start] === WITH_ESCAPES) {
      const next = following[0] ?? text[end] ?? after.charAt(0)
      written = escapeTextForGrammar(piece, last === '' || last === '\n', last, next)
    }
    written += following
    markdown += written
    last = written.at(-1)!
  }
  return markdown
}

/** The signs before a position: closes what has ended, then opens what begins. */
function switchMarks(open: number[], marks: Uint8Array, position: number, signs: Signs): string {
  const wanted = marks[position] ?? 0
  let written = ''
  while (open.some((mark) => !(wanted & mark))) written += signs[open.pop()!]

  function endOf(mark: number) {
    let end = position
    while (marks[end] & mark) end += 1
    return end
  }
  const opening = [BOLD, ITALIC].filter((mark) => wanted & mark && !open.includes(mark))
  // What lasts longer goes around the other.
  for (const mark of opening.toSorted((a, b) => endOf(b) - endOf(a))) {
    open.push(mark)
    written += signs[mark]
  }
  return written
}

/**
 * What a quote's lines begin with, where bold or italic text runs from one line into the next.
 * A mark in front of these signs would end the quote there, and that text with it. By each position
 * that is within.
 */
function quoteSigns(lines: string, marks: Uint8Array): ReadonlyMap<number, Span> {
  const signs = Array.from(lines.matchAll(/^(?: {0,3}> ?)+/gm), ({ index, 0: found }) => ({
    start: index,
    end: index + found.length,
  }))
  const runsInto = (line?: Span) => line && (marks[line.start - 1] & marks[line.start]) !== 0
  const found = new Map<number, Span>()
  for (const [index, line] of signs.entries()) {
    if (!runsInto(line) && !runsInto(signs[index + 1])) continue
    for (let position = line.start; position < line.end; position += 1) found.set(position, line)
  }
  return found
}

/** No mark begins or ends with a space, nor with a quote's signs. */
function trimLayout(text: string, marks: Uint8Array, quoteSigns: ReadonlyMap<number, Span>) {
  trimMarks(
    marks,
    { start: 0, end: text.length },
    (start) => {
      const signs = quoteSigns.get(start)
      return signs ? signs.end - start : Number(/\s/.test(text[start]))
    },
    (end) => {
      const signs = quoteSigns.get(end - 1)
      return signs ? end - signs.start : Number(/\s/.test(text[end - 1]))
    },
  )
}

/** Takes marks off signs that stand beside a letter: there, markdown knows no bold or italic. */
function trimSigns({ words, verbatim }: Block, marks: Uint8Array, range: Span) {
  const letter = '[^\\s\\p{P}\\p{S}]'
  const letterBefore = new RegExp(`${letter}$`, 'u')
  const letterAfter = new RegExp(`^${letter}`, 'u')
  trimMarks(
    marks,
    range,
    (start) => {
      const sign = /^[\p{P}\p{S}]/u.exec(words.slice(start, start + 2))?.[0]
      if (!sign || !letterBefore.test(words.slice(Math.max(start - 2, 0), start))) return 0
      const whole = verbatim.find((span) => span.start === start)
      return whole ? whole.end - start : sign.length
    },
    (end) => {
      const sign = /[\p{P}\p{S}]$/u.exec(words.slice(Math.max(end - 2, 0), end))?.[0]
      if (!sign || !letterAfter.test(words.slice(end, end + 2))) return 0
      const whole = verbatim.find((span) => span.end === end)
      return whole ? end - whole.start : sign.length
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

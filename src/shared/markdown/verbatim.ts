// Parts of a prompt in which every character stands for itself: {{variables}}, hidden
// comments, code fences, code spans, tags and addresses. Reader and writer of the text grammar find them
// by these same rules, so that neither ever changes a letter of them.

import { commentSpans } from '../text/comments.ts'
import { VARIABLE_TOKEN_RE } from '../text/variables.ts'
import { findFences } from './fences.ts'
import { endsBlock, isTableRow, quotedText, startsBlock, tableColumns } from './lineKinds.ts'
import { literalSpans } from './literals.ts'

/** `end` is exclusive. */
export interface Span {
  start: number
  end: number
}

/** Variables and comments, wherever they stand: filling in knows nothing of markdown. */
export function tokenSpans(text: string): Span[] {
  if (!text.includes('{{')) return []
  const variables = Array.from(text.matchAll(VARIABLE_TOKEN_RE), (token) => ({
    start: token.index,
    end: token.index + token[0].length,
  }))
  return joinSpans([...variables, ...commentSpans(text)])
}

/**
 * The same text with a word for each variable: what will stand there mostly is one, and stars and
 * underscores ask what they stand beside. `signs` is the text as variables are found in it.
 */
export function withWordsForVariables(text: string, signs = text): string {
  if (!signs.includes('{{')) return text
  let words = ''
  for (const { index, 0: token } of signs.matchAll(VARIABLE_TOKEN_RE)) {
    words += text.slice(words.length, index) + 'x'.repeat(token.length)
  }
  return words + text.slice(words.length)
}

/** Sorts spans, and makes one of those that overlap. */
export function joinSpans(spans: Span[]): Span[] {
  const joined: Span[] = []
  for (const span of spans.toSorted((a, b) => a.start - b.start)) {
    const last = joined.at(-1)
    if (last && span.start < last.end) last.end = Math.max(last.end, span.end)
    else joined.push({ ...span })
  }
  return joined
}

/** Whether a position lies behind a span's first character, and before its end. */
export function isInside(spans: readonly Span[], position: number): boolean {
  return spans.some(({ start, end }) => start < position && position < end)
}

/**
 * The closed fences of a text, from the start of their first line to the end of their last.
 * `text` is as `withWholeTokens` gives it.
 */
export function fenceSpans(text: string): Span[] {
  return findFences(text).filter(({ isClosed }) => isClosed)
}

function quotedFences(text: string): Span[] {
  const lines = (text: string) => text.split('\n').map(quotedText)
  return findFences(text, lines).filter(({ isClosed }) => isClosed)
}

/** The same text with no line break inside a variable or comment: none of these ends a line. */
export function withWholeTokens(text: string, tokens: readonly Span[]): string {
  let whole = ''
  let position = 0
  for (const { start, end } of tokens) {
    whole += text.slice(position, start) + text.slice(start, end).replaceAll('\n', ' ')
    position = end
  }
  return whole + text.slice(position)
}

interface RenderedBlock extends Span {
  /** Where a table begins in it, or its end. */
  table: number
}

/**
 * What the renderers see as headings, quotes, rules and tables is one paragraph here. They read
 * each on its own, so that no code span and no bold text runs from one into the next.
 */
export function renderedBlocks(paragraph: string): RenderedBlock[] {
  const lines = withWholeTokens(paragraph, tokenSpans(paragraph))
  const blocks: RenderedBlock[] = []
  let start = 0
  let table: number | null = null
  let lineStart = 0
  let lastLine = ''
  // What looks like a table in code is none.
  const isFence = fenceSpans(lines).length > 0
  const fences = isFence ? [] : quotedFences(lines)
  for (const line of isFence ? [] : lines.split('\n')) {
    const endsTable = table !== null && !isTableRow(line)
    if (lineStart > 0 && (endsBlock(lastLine) || startsBlock(line, lastLine) || endsTable)) {
      blocks.push({ start, end: lineStart, table: table ?? lineStart })
      start = lineStart
      table = null
    } else if (tableColumns(lastLine, line) > 0 && !isInside(fences, lineStart)) {
      table ??= lineStart - lastLine.length - 1
    }
    lineStart += line.length + 1
    lastLine = line
  }
  const end = paragraph.length
  return [...blocks, { start, end, table: table ?? end }]
}

/** Indented lines that a block begins with are code. The comments above them aren't there when it is read. */
const INDENTED_START =
  /^(?:(?:[ \t]*\{\{!(?:(?!\}\})[^\n])*\}\}[ \t]*\n)+(?= {4}| {0,3}\t))?(?:(?: {4}| {0,3}\t)[^\n]*(?:\n|$))*/

/** The verbatim parts of one such block; `hasEscapes` and `isCut`: see `codeSpans`. */
export function verbatimParts(
  text: string,
  hasEscapes: boolean,
  isCut: (position: number) => boolean = () => false,
) {
  const tokens = tokenSpans(text)
  const lines = withWholeTokens(text, tokens)
  const fences = [...fenceSpans(lines), ...quotedFences(lines)]
  const indented = INDENTED_START.exec(lines)![0].trimEnd()
  const code = joinSpans([...fences, { start: 0, end: indented.length }])
  const spans = codeSpans(lines, joinSpans([...tokens, ...code]), hasEscapes, isCut)
  return { tokens, code, spans: [...spans, ...literalSpans(lines, hasEscapes)] }
}

/**
 * The closed code spans outside of what is covered; one that ends inside a variable takes it
 * in whole. A backslash always takes away a backtick's meaning. In markdown it does so with
 * every sign (`hasEscapes`), so that the second of two backslashes does nothing. `isCut` tells
 * where the writer puts signs of its own between two characters.
 */
function codeSpans(
  text: string,
  covered: readonly Span[],
  hasEscapes: boolean,
  isCut: (position: number) => boolean,
): Span[] {
  function rowEnd(start: number): number {
    let end = start + 1
    while (text[end] === '`' && !isCut(end)) end += 1
    return end
  }

  /** The end of the next row of that length. */
  function closerEnd(from: number, length: number): number | null {
    let start = text.indexOf('`', from)
    while (start >= 0) {
      const end = rowEnd(start)
      if (end - start === length) return end
      start = text.indexOf('`', end)
    }
    return null
  }

  const codes: Span[] = []
  const unclosed = new Set<number>() // lengths of rows that have no other one ahead
  const signs = /\\|`/g
  let next = 0
  for (let sign = signs.exec(text); sign; sign = signs.exec(text)) {
    const { index } = sign
    while (covered[next]?.end <= index) next += 1
    if (covered[next]?.start <= index) {
      signs.lastIndex = covered[next].end
    } else if (sign[0] === '\\') {
      const isEscape = hasEscapes || (text[index + 1] === '`' && !isCut(index + 1))
      if (isEscape) signs.lastIndex += 1
    } else {
      signs.lastIndex = rowEnd(index)
      const length = signs.lastIndex - index
      const end = unclosed.has(length) ? null : closerEnd(signs.lastIndex, length)
      if (end === null) {
        unclosed.add(length)
        continue
      }
      while (covered[next]?.end <= end) next += 1
      signs.lastIndex = covered[next]?.start < end ? covered[next].end : end
      codes.push({ start: index, end: signs.lastIndex })
    }
  }
  return codes
}

// The small markdown that the block editor reads: paragraphs with line breaks, bold,
// italic and lists. Every other sign of markdown is plain text here and stays in the
// stored text, where the renderers give it its meaning.

import MarkdownIt, {
  type MarkdownIt as Parser,
  type StateBlock,
  type StateCore,
  type StateInline,
  type Token,
} from 'markdown-it'
import { allowEastAsianEmphasis } from './eastAsianEmphasis.ts'
import { fenceLength, fenceMarker } from './fences.ts'
import { allowsAnyList, endsList, SEPARATOR } from './lineKinds.ts'
import {
  joinSpans,
  renderedBlocks,
  type Span,
  tokenSpans,
  verbatimParts,
  withWordsForVariables,
} from './verbatim.ts'

const TEXT_GRAMMAR_RULES = ['list', 'newline', 'escape', 'entity', 'emphasis']

/** What a character of a paragraph is, as bits. */
export const BOLD = 1
export const ITALIC = 2
/** It stood behind a backslash and keeps it, or it might mean something where it stands. */
export const ESCAPED = 4

/** What a backslash can stand before. */
export const ASCII_PUNCTUATION = /[!-/:-@[-`{-~]/

/** A paragraph's text, its line breaks as "\n", and the marks of each of its UTF-16 units. */
export interface MarkedText {
  text: string
  marks: Uint8Array
}

// Deeper lists are read as text. The parser would silently drop what lies deeper than its limit.
const MAX_LIST_LEVEL = 80

export const textGrammar = new MarkdownIt('zero', { maxNesting: MAX_LIST_LEVEL + 20 })
configureTextGrammar(textGrammar)

/** Starts from a parser that knows nothing but paragraphs of plain text. */
function configureTextGrammar(markdown: Parser): void {
  const { core, block, inline } = markdown
  markdown.enable(TEXT_GRAMMAR_RULES)
  const [readList] = block.ruler.getRules('')
  block.ruler.at(
    'list',
    (state, startLine, endLine, silent) => {
      if (silent && SEPARATOR.test(lineText(state, startLine))) return false
      const first = state.tokens.length
      const indent = state.sCount[startLine] - state.blkIndent
      if (!readList(state, startLine, endLine, silent)) return false
      if (!silent) state.tokens[first].meta = { indent }
      return true
    },
    { alt: ['paragraph'] },
  )
  block.ruler.before('list', 'plain', readPlainLine, { alt: ['list'] })
  block.ruler.at('paragraph', readParagraph)
  core.ruler.at('inline', readInlines)
  core.ruler.disable('text_join') // which would forget what was escaped
  inline.ruler.before('text', 'verbatim', readVerbatim)
  inline.ruler.at('newline', readLineBreak)
  allowEastAsianEmphasis(markdown)
  inline.State = class extends inline.State {
    words: string | null = null

    override scanDelims(start: number, canSplitWord: boolean) {
      const { src } = this
      this.words ??= withWordsForVariables(src)
      this.src = this.words
      const found = super.scanDelims(start, canSplitWord)
      this.src = src
      return found
    }
  }
}

/** What a block token says of its layout in the text. */
export interface LayoutMeta {
  /** Spaces before a list's first marker. */
  indent?: number
  /** Columns from the start of a list entry's line to its text. */
  width?: number
}

/** Reads a paragraph's markdown. */
export function readInline(markdown: string): MarkedText {
  const [token] = textGrammar.parseInline(markdown, {})
  return markedText(token.children ?? [])
}

export function markedText(tokens: readonly Token[]): MarkedText {
  const text = tokens.map(({ content }) => content).join('')
  const marks = new Uint8Array(text.length)
  let position = 0
  let bold = 0
  let italic = 0
  for (const { type, content, markup } of tokens) {
    if (type === 'strong_open') bold += 1
    else if (type === 'strong_close') bold -= 1
    else if (type === 'em_open') italic += 1
    else if (type === 'em_close') italic -= 1
    const isEscaped = type === 'text_special' && keepsBackslash(content, markup)
    const mark = (bold > 0 ? BOLD : 0) | (italic > 0 ? ITALIC : 0) | (isEscaped ? ESCAPED : 0)
    marks.fill(mark, position, position + content.length)
    position += content.length
  }
  return { text, marks }
}

/** A character reference stands for a plain sign, too: &#124; is no border of a table's cell. */
function keepsBackslash(content: string, markup: string): boolean {
  return markup === `\\${content}` || (markup[0] === '&' && /^[!#-%'-/:;=?@[-`{-~]$/.test(content))
}

/** Without what stands around it, such as the marker of a list. */
export function lineText(state: StateBlock, line: number): string {
  return state.src.slice(state.bMarks[line] + state.tShift[line], state.eMarks[line])
}

/** Takes the lines that only look like a list, and notes how wide a list entry's marker is. */
function readPlainLine(state: StateBlock, startLine: number, endLine: number, silent: boolean) {
  const entry = state.tokens.at(-1)
  if (!silent && entry?.type === 'list_item_open') {
    entry.meta = { width: state.blkIndent - state.listIndent }
  }
  const isPlain =
    state.sCount[startLine] - state.blkIndent < 4 && SEPARATOR.test(lineText(state, startLine))
  if (!isPlain && state.level < MAX_LIST_LEVEL) return false
  return silent || readParagraph(state, startLine, endLine)
}

/**
 * A paragraph ends like the parser's own, but keeps its white space, and its variables whole.
 * A closed fence is a paragraph, with its blank lines.
 */
function readParagraph(state: StateBlock, startLine: number, endLine: number): boolean {
  const outerType = state.parentType
  let line = startLine + Math.max(fenceLengthAt(state, startLine, endLine), 1)
  const isFence = line > startLine + 1
  while (
    line < endLine &&
    (isInsideToken(state, line) || !(isFence || endsParagraph(state, line, endLine)))
  ) {
    line += 1
  }
  state.parentType = outerType

  const lines: string[] = []
  for (let index = startLine; index < line; index += 1) {
    // Indentation is layout in a list, but never in a variable.
    const indent = isInsideToken(state, index) ? 0 : state.blkIndent
    lines.push(state.getLines(index, index + 1, indent, false))
  }
  state.line = line
  state.push('paragraph_open', 'p', 1).map = [startLine, line]
  const content = state.push('inline', '', 0)
  content.content = lines.join('\n')
  content.children = []
  state.push('paragraph_close', 'p', -1)
  return true
}

/** The last fence that nothing closes up to a line: neither does it close those in between. */
const unclosedFences = new WeakMap<StateBlock, { marker: string; start: number; end: number }>()

/** How many lines the closed fence has that begins there; 0 without one. */
export function fenceLengthAt(state: StateBlock, startLine: number, endLine: number): number {
  let end = startLine
  function lineAt(offset: number): string | null {
    end = startLine + offset
    if (end >= endLine) return null
    if (isInsideToken(state, end)) return 'x' // no line of its own
    const isOutside = !state.isEmpty(end) && state.sCount[end] < state.blkIndent
    return isOutside ? null : state.getLines(end, end + 1, state.blkIndent, false)
  }
  const marker = fenceMarker(lineAt(0))
  if (!marker) return 0
  const unclosed = unclosedFences.get(state)
  const isHopeless =
    unclosed &&
    marker.startsWith(unclosed.marker) &&
    startLine > unclosed.start &&
    startLine < unclosed.end
  if (isHopeless) return 0
  const length = fenceLength(lineAt)
  if (length === 0) unclosedFences.set(state, { marker, start: startLine, end })
  return length
}

function endsParagraph(state: StateBlock, line: number, endLine: number): boolean {
  if (state.isEmpty(line) || fenceLengthAt(state, line, endLine) > 0) return true
  if (state.sCount[line] < state.blkIndent && endsList(lineText(state, line))) return true
  if (state.sCount[line] - state.blkIndent > 3) return false
  state.parentType = allowsAnyList(lineText(state, line - 1)) ? 'root' : 'paragraph'
  return state.md.block.ruler.getRules('paragraph').some((rule) => rule(state, line, endLine, true))
}

const startsInTokens = new WeakMap<StateBlock, Set<number>>()

/** Whether a line begins inside a variable or comment, which no line break ends. */
function isInsideToken(state: StateBlock, line: number): boolean {
  const starts = startsInTokens.get(state) ?? lineStartsInTokens(state.src)
  startsInTokens.set(state, starts)
  return starts.has(state.bMarks[line])
}

function lineStartsInTokens(text: string): Set<number> {
  const starts = new Set<number>()
  for (const { start, end } of tokenSpans(text)) {
    let lineEnd = text.indexOf('\n', start)
    while (lineEnd >= 0 && lineEnd < end) {
      starts.add(lineEnd + 1)
      lineEnd = text.indexOf('\n', lineEnd + 1)
    }
  }
  return starts
}

function readInlines({ md, env, tokens }: StateCore) {
  for (const token of tokens) {
    if (token.type !== 'inline') continue
    token.children = renderedBlocks(token.content).flatMap(({ start, end }) => {
      const children: Token[] = []
      md.inline.parse(token.content.slice(start, end), md, env, children)
      return children
    })
  }
}

const verbatimSpans = new WeakMap<StateInline, { spans: Span[]; next: number }>()

function readVerbatim(state: StateInline): boolean {
  const verbatim = verbatimSpans.get(state) ?? { spans: findVerbatim(state.src), next: 0 }
  verbatimSpans.set(state, verbatim)
  const { spans } = verbatim
  while (spans[verbatim.next]?.end <= state.pos) verbatim.next += 1
  const span = spans[verbatim.next]
  if (!span || span.start > state.pos) return false
  state.pending += state.src.slice(state.pos, span.end)
  state.pos = span.end
  return true
}

function findVerbatim(markdown: string): Span[] {
  const { tokens, code, spans } = verbatimParts(markdown, true)
  return joinSpans([...tokens, ...code, ...spans])
}

// Read as what they stand for, these would look like layout.
const KEPT_AS_WRITTEN = /&(?:#0*(?:9|10|13|32)|#x0*(?:9|a|d|20)|Tab|NewLine);/iy

function readLineBreak(state: StateInline): boolean {
  const { src, pos } = state
  KEPT_AS_WRITTEN.lastIndex = pos
  const kept = KEPT_AS_WRITTEN.exec(src)?.[0]
  if (kept) {
    state.pending += kept
    state.pos += kept.length
  } else if (src[pos] === '\n') {
    state.pending += '\n'
    state.pos += 1
  } else if (src.startsWith('\\\n', pos)) {
    // Alone in its line, a backslash stays: the line would be a blank one without it.
    const isAlone = !/[^\s*_]/.test(src.slice(src.lastIndexOf('\n', pos) + 1, pos))
    state.pending += isAlone ? '\\' : '\n'
    state.pos += isAlone ? 1 : 2
  } else {
    return false
  }
  return true
}

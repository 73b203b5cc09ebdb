// How plain text is read that comes from elsewhere. Lists and bold words are taken for what they
// are. But people paste code, paths and formulas much more often than markdown: other signs are
// text, and so are stars that don't clearly stand around words.

import type { JSONContent } from '@tiptap/core'
import type { Token } from 'markdown-it'
import { anyOf } from './anyOf.ts'
import { changeParagraphs } from './changeParagraphs.ts'
import { SEPARATOR, signsOfChange } from './lineKinds.ts'
import { linkedSpans } from './literals.ts'
import { ESCAPED } from './meantSlashes.ts'
import { readText } from './readText.ts'
import { SEALED_OR_NOT, seal, unseal } from './sealedText.ts'
import { type MarkedText, readInline, textGrammar } from './textGrammar.ts'
import { isInside, joinSpans, type Span, tokenSpans, verbatimParts } from './verbatim.ts'
import { writeParagraph, writtenStretches } from './writeParagraph.ts'
import { findEmphasis } from './writtenStars.ts'

export function readPastedText(text: string): JSONContent[] {
  return readText(plainTextToMarkdown(text)).content!
}

/** The markdown that says the same. `known` are parts that are markdown already, and stay. */
export function plainTextToMarkdown(text: string, known: readonly Span[] = []): string {
  const sealed = sealPlainSigns(text, known)
  return sealed === text ? text : sealedToMarkdown(sealed)
}

/** What is sealed in it gets the backslashes that it needs where it stands. */
export function sealedToMarkdown(sealed: string): string {
  writtenStretches.startRound()
  const write = (paragraph: string) => writeParagraph(unsealMarked(readInline(paragraph))).markdown
  return changeParagraphs(sealed, (paragraph) => {
    const text = unseal(paragraph)
    if (text === paragraph) return paragraph
    const markdown = write(paragraph)
    // Of a format that can't be written there, as in "**9*&*", the signs would be gone.
    const isWhole = signsIn(markdown) >= signsIn(text)
    return isWhole ? markdown : write(paragraph.replace(/(?<!\\)[*_]/g, seal))
  })
}

const signsIn = (text: string) => text.match(/[*_]/g)?.length ?? 0

/** A sealed character takes the marks of the signs that it was sealed in. */
function unsealMarked({ text, marks }: MarkedText): MarkedText {
  const kept: number[] = []
  for (const { index } of text.matchAll(SEALED_OR_NOT)) kept.push(marks[index])
  return { text: unseal(text), marks: Uint8Array.from(kept) }
}

/** What stays markdown is left as it is; of all else, nothing is taken for more than text. */
export function sealPlainSigns(text: string, known: readonly Span[] = []): string {
  const kept = new Uint8Array(text.length)
  for (const { index, 0: line } of text.matchAll(SEPARATORS))
    kept.fill(1, index, index + line.length)
  for (const { start, end } of [...tokenSpans(text), ...known]) kept.fill(1, start, end)
  const comments = codeComments(text)
  const found = [...listMarkers(text, comments), ...starPositions(text, comments)]
  for (const position of found) kept[position] = 1
  // Of a row of stars, some may be meant.
  return text.replace(SIGNS, (signs, index: number) =>
    kept[index] || kept[index + signs.length - 1] ? signs : seal(signs),
  )
}

const SEPARATORS = new RegExp(SEPARATOR, 'gm')

/** What the text grammar might take for more than text. */
const SIGNS = anyOf(
  'gmu',
  /[\\&]|\*+/,
  // Within a word, underscores mean nothing: sealed, they would cut an address.
  /(?<![\p{L}\p{N}_])_+|_+(?![\p{L}\p{N}_])/u,
  /(?<=^[ \t]*\d*)[-+.)](?=[ \t])/, // "- a" and "1. a"
  /(?<=^[ \t]*(?:[-+*]|\d+[.)])[ \t]+\d+)[.)](?=[ \t])/, // the second list in "- 12. 3."
)

/** Lines between which no list, quote, heading or table begins. */
const LINES = /\S.*(?:\n(?![ \t]*(?:[-+*>#|]|\d+[.)])[ \t]).+)*/g
/** What stands between two stars in code. */
const CODE = anyOf(
  '',
  /(?<!:)\([^()]*$/, // *a = (char*)b
  /^["'][:,](?!.*["']$)/, // "./src/*": "./src/*"
  /(?<![^\s([])["']$/, // '*.c' -o -name '*.h'
  /[;{]\s*\n|,\s*\n\s+\w+$/, // char *a; or char *a, and in the next line char* b
)

/** Where the stars stand that bold and italic words begin and end with, as in documents and replies. */
function starPositions(text: string, comments: readonly Span[]): number[] {
  const found: number[] = []
  for (const { index, 0: lines } of text.matchAll(LINES)) {
    if (!lines.includes('*')) continue
    const { tokens, code, spans } = verbatimParts(lines, false)
    // Of these, only the first and last sign stand beside others.
    let words = ''
    for (const { start, end } of joinSpans([...tokens, ...code, ...spans, ...linkedSpans(lines)])) {
      if (start === end) continue
      const inner = 'x'.repeat(end - start - 2)
      words += lines.slice(words.length, start + 1) + inner + lines[end - 1]
    }
    words = (words + lines.slice(words.length)).replace(ESCAPED, 'xx')
    for (const { start, end, width } of findEmphasis(words)) {
      if (lines[start] !== '*') continue
      if ([start, end - 1].some((sign) => isInside(comments, index + sign))) continue
      if (CODE.test(lines.slice(start + width, end - width))) continue
      for (let sign = index; sign < index + width; sign += 1) {
        found.push(sign + start, sign + end - width)
      }
    }
  }
  return found
}

interface Entry {
  /** Where its marker's sign stands. */
  sign: number
  number: number
  /** It stands in the middle of a text. */
  isLine: boolean
}

/** "12. 3. Meeting" begins with a date, but "1. 12. 3. Meeting" with a number. */
const DATE = /^\s*\d{1,2}\.[ \t]\d{1,2}\.[ \t](?!\d{1,2}\.[ \t])/
/** A title, its underline, or words before a colon. */
const ANNOUNCES = /^(?:#|\*\*|={3,}$|-{3,}$)|[:：]\**\s*$/

/** Of the lists that the editor would see, those that are meant as such. */
function listMarkers(text: string, comments: readonly Span[]): number[] {
  const lines: { line: string; start: number; above: string }[] = []
  let start = 0
  let above = ''
  for (const line of text.split('\n')) {
    lines.push({ line, start, above })
    start += line.length + 1
    if (line.trim() !== '') above = line
  }
  const markers: number[] = []
  const changes = signsOfChange(text)
  const tokens: Token[] = []
  // As long as the text, with the only line ends that the parser knows.
  textGrammar.block.parse(text.replaceAll('\r\n', ' \n'), textGrammar, {}, tokens)
  const open: Entry[][] = []
  let last = -1
  for (const { type, map, info, markup } of tokens) {
    if (type.endsWith('_list_open')) open.push([])
    if (type.endsWith('_list_close')) {
      const entries = open.pop()!
      const outer = open.at(-1)?.at(-1)
      if (outer && entries.length > 0) outer.isLine = false
      const isText = open.length === 0 && entries.length === 1 && entries[0].isLine
      if (!isText && isCounted(entries)) for (const { sign } of entries) markers.push(sign)
    }
    // Behind another one's marker, a number is a date or a sum.
    if (type !== 'list_item_open' || map![0] === last) continue
    last = map![0]
    const { line, start, above } = lines[last]
    if (changes.includes(markup) || DATE.test(line) || isInside(comments, start)) continue
    const goesOn = lines.slice(last + 1, map![1]).some(({ line }) => /^[^\s#>|]/.test(line))
    const isLine = goesOn && !ANNOUNCES.test(above) && !ANNOUNCES.test(line)
    open.at(-1)!.push({ sign: start + line.indexOf(markup), number: Number(info), isLine })
  }
  return markers
}

/** The editor counts a list through, or repeats its number: with other ones, it is text. */
function isCounted(entries: readonly Entry[]): boolean {
  const steps = entries.slice(1).map(({ number }, index) => number - entries[index].number)
  return steps.every((step) => step === steps[0] && (step === 0 || step === 1))
}

/**
 * In code, the lines of a long comment begin like those of a list. Pasted code may begin or end
 * within one.
 */
function codeComments(text: string): Span[] {
  const comments: Span[] = []
  const end = text.search(/^[ \t]*\*\/[ \t]*$/m)
  if (end >= 0 && !text.slice(0, end).includes('/*')) comments.push({ start: -1, end: end + 1 })
  const lastEnd = text.lastIndexOf('*/')
  // Each that begins before it has an end: none looks for one through all of the text.
  const closed = text.slice(0, lastEnd + 2).matchAll(/(?<![\w*./-])\/\*(?=[*!\s])[\s\S]*?\*\//g)
  for (const { index, 0: comment } of lastEnd < 0 ? [] : closed) {
    comments.push({ start: index, end: index + comment.length })
  }
  const rest = Math.max(lastEnd + 2, comments.at(-1)?.end ?? 0)
  const open = text.slice(rest).search(/(?<![\w*./-])\/\*\*?[ \t]*\n/)
  if (open >= 0) comments.push({ start: rest + open, end: text.length })
  return comments
}

// How plain text is read that comes from elsewhere. Lists and bold words are taken for what they
// are. But people paste code, paths and formulas much more often than markdown: other signs are
// text, and so are stars that don't clearly stand around words.

import type { JSONContent } from '@tiptap/core'
import { changeParagraphs } from './changeParagraphs.ts'
import { emphasisParser, findEmphasis } from './findEmphasis.ts'
import { withFootnotes } from './footnotes.ts'
import { SEPARATOR, signsOfChange } from './lineKinds.ts'
import { ESCAPED } from './meantSlashes.ts'
import { readText } from './readText.ts'
import { SEALED_OR_NOT, seal, unseal } from './sealedText.ts'
import { type MarkedText, readInline } from './textGrammar.ts'
import {
  isInside,
  joinSpans,
  type Span,
  tokenSpans,
  verbatimParts,
  withWordsForVariables,
} from './verbatim.ts'
import { writeParagraph, writtenStretches } from './writeParagraph.ts'
import { readWrittenStars } from './writtenStars.ts'

const parser = emphasisParser(readWrittenStars)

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
  return changeParagraphs(sealed, (paragraph) => {
    if (unseal(paragraph) === paragraph) return paragraph
    return writeParagraph(unsealMarked(readInline(paragraph))).markdown
  })
}

/** A sealed character takes the marks of the signs that it was sealed in. */
function unsealMarked({ text, marks }: MarkedText): MarkedText {
  const kept: number[] = []
  for (const { index } of text.matchAll(SEALED_OR_NOT)) kept.push(marks[index])
  return { text: unseal(text), marks: Uint8Array.from(kept) }
}

/** What stays markdown is left as it is; of all else, nothing is taken for more than text. */
export function sealPlainSigns(text: string, known: readonly Span[] = []): string {
  const kept = new Uint8Array(text.length)
  for (const { start, end } of [...tokenSpans(text), ...known]) kept.fill(1, start, end)
  if (!isCode(text)) {
    for (const position of [...listMarkers(withFootnotes(text, '_')), ...starPositions(text)])
      kept[position] = 1
  }
  // Of a row of stars, some may be meant.
  return text.replace(SIGNS, (signs, index: number) =>
    kept[index] || kept[index + signs.length - 1] ? signs : seal(signs),
  )
}

/** Within a word, underscores mean nothing: sealed, they would cut an address. */
const SIGNS = /[\\&]|(?<![\p{L}\p{N}_])_+|_+(?![\p{L}\p{N}_])|\*+|(?<=^[ \t]*\d*)[-+.)](?=[ \t])/gmu

const FENCED = /^ {0,3}(`{3,}|~{3,})(?![`~])[\s\S]*?^ {0,3}\1/gm
/** In a list, sentences end with semicolons. */
const CODE_LINE =
  /[{}([]$|^(?![ \t]*(?:[-*+]|\d+[.)])[ \t]).*;$|^[ \t]*[}\])]|["'\d\]})],$|=>$|\\$|^[ \t]*(?:#include|import|from|def|class|if|elif|else|for|while|with|try|except|return)\b.*[:;)'"]$/

/** As many collections of prompts have it. */
const PLACEHOLDER = /(?<![\w${])\{[\p{L}_][\p{L}\d_ -]*\}(?!\})/gu

/** Whether a third of its lines, but for those in fences, are code. */
export function isCode(text: string): boolean {
  const lines = withWordsForVariables(text.replace(FENCED, ''))
    .replace(PLACEHOLDER, 'x')
    .split('\n')
    .map((line) => line.trimEnd())
    .filter(Boolean)
  return lines.filter((line) => CODE_LINE.test(line)).length > Math.max(lines.length / 3, 1)
}

/** Lines between which no list, quote, heading or table begins. */
const LINES = /\S.*(?:\n(?![ \t]*(?:[-+*>#|]|\d+[.)])[ \t]).+)*/g

/** Where the stars stand that bold and italic words begin and end with, as in documents and replies. */
function starPositions(text: string): number[] {
  const found: number[] = []
  for (const { index, 0: lines } of text.matchAll(LINES)) {
    if (!lines.includes('*')) continue
    const { tokens, code, spans } = verbatimParts(lines, false)
    let words = ''
    for (const { start, end } of joinSpans([...tokens, ...code, ...spans])) {
      if (start === end) continue
      words += `${lines.slice(words.length, start)}[${'x'.repeat(end - start - 2)}]`
    }
    words = (words + lines.slice(words.length)).replace(ESCAPED, 'xx')
    for (const [start, { width, end }] of findEmphasis(parser, words)) {
      if (lines[start] !== '*') continue
      for (let sign = index; sign < index + width; sign += 1) {
        found.push(sign + start, sign + end - width)
      }
    }
  }
  return found
}

/** The editor counts a list through: with other numbers, it is text. */
interface NumberedList {
  markers: number[]
  last: number
  /** From one entry to the next: 1, or 0 where all have the same number. */
  step: number | null
  isCounted: boolean
}

function listMarkers(text: string): number[] {
  const comments = codeComments(text)
  const changes = signsOfChange(text)
  const bullets: number[] = []
  const numbered: NumberedList[] = []
  const open = new Map<string, NumberedList>() // by indent
  const closeDeeper = (indent: string) => {
    for (const other of open.keys()) if (other.length > indent.length) open.delete(other)
  }
  let start = 0
  let isBelowBlank = false
  for (const line of text.split('\n')) {
    const [marker, indent, number] = /^([ \t]*)(?:[-+*]|(\d{1,9})[.)])(?=[ \t])/.exec(line) ?? []
    const position = start + (marker?.length ?? 0) - 1
    if (isInside(comments, start)) {
      // no list
    } else if (SEPARATOR.test(line)) {
      for (let index = start; index < start + line.length; index += 1) bullets.push(index)
    } else if (marker === undefined) {
      if (isBelowBlank && /^\S/.test(line)) open.clear()
    } else if (number === undefined) {
      closeDeeper(indent)
      if (!changes.includes(text[position])) bullets.push(position)
    } else {
      closeDeeper(indent)
      const list = open.get(indent) ?? { markers: [], last: 0, step: null, isCounted: true }
      if (list.markers.length === 0) numbered.push(list)
      else list.step ??= Number(number) - list.last
      const isNext = list.markers.length === 0 || Number(number) - list.last === list.step
      list.isCounted &&= isNext && (list.step ?? 1) >= 0 && (list.step ?? 1) <= 1
      list.last = Number(number)
      list.markers.push(position)
      open.set(indent, list)
    }
    isBelowBlank = line.trim() === ''
    start += line.length + 1
  }
  return [...bullets, ...numbered.filter((list) => list.isCounted).flatMap((list) => list.markers)]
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
  const closed = text.slice(0, lastEnd + 2).matchAll(/\/\*(?=[*!\s])[\s\S]*?\*\//g)
  for (const { index, 0: comment } of lastEnd < 0 ? [] : closed) {
    comments.push({ start: index, end: index + comment.length })
  }
  const rest = Math.max(lastEnd + 1, comments.at(-1)?.end ?? 0)
  const open = text.slice(rest).search(/\/\*\*?[ \t]*\n/)
  if (open >= 0) comments.push({ start: rest + open, end: text.length })
  return comments
}

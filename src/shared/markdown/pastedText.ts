// How plain text is read that comes from elsewhere. Lists and bold words are taken for what they
// are. But people paste code, paths and formulas much more often than markdown: other signs are
// text, and so are stars that don't clearly stand around words.

import type { JSONContent } from '@tiptap/core'
import { changeParagraphs } from './changeParagraphs.ts'
import { emphasisParser, findEmphasis } from './findEmphasis.ts'
import { SEPARATOR, signsOfChange } from './lineKinds.ts'
import { ESCAPED } from './meantSlashes.ts'
import { withPlainMarkers } from './plainMarkers.ts'
import { readText } from './readText.ts'
import { SEALED_OR_NOT, seal, unseal } from './sealedText.ts'
import { type MarkedText, readInline } from './textGrammar.ts'
import { isInside, joinSpans, type Span, tokenSpans, verbatimParts } from './verbatim.ts'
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
  const comments = codeComments(text)
  const markers = listMarkers(
    withPlainMarkers(text, () => '_'),
    comments,
  )
  for (const position of [...markers, ...starPositions(text, comments)]) kept[position] = 1
  // Of a row of stars, some may be meant.
  return text.replace(SIGNS, (signs, index: number) =>
    kept[index] || kept[index + signs.length - 1] ? signs : seal(signs),
  )
}

/** Within a word, underscores mean nothing: sealed, they would cut an address. In "- 12. 3.", one list begins. */
const SIGNS =
  /[\\&]|(?<![\p{L}\p{N}_])_+|_+(?![\p{L}\p{N}_])|\*+|(?<=^[ \t]*\d*)[-+.)](?=[ \t])|(?<=^[ \t]*(?:[-+*]|\d+[.)])[ \t]+\d+)[.)](?=[ \t])/gmu

/** Lines between which no list, quote, heading or table begins. */
const LINES = /\S.*(?:\n(?![ \t]*(?:[-+*>#|]|\d+[.)])[ \t]).+)*/g
// Between the stars of "*a = (char*)" and '*-a.txt' '*-b.txt'
const TORN = /(?<!:)\([^()]*$|(?<![^\s([])["']$/
/** "int *a,⏎int* b", but not "*Kind regards,⏎Anna*" */
const TYPE = /[,;]\s*\n\s*(?:\w+ )?\w+$/

function isInCode(words: string, next: string): boolean {
  return TORN.test(words) || (/^ \w/.test(next) && TYPE.test(words))
}

/** Where the stars stand that bold and italic words begin and end with, as in documents and replies. */
function starPositions(text: string, comments: readonly Span[]): number[] {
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
      if ([start, end - 1].some((sign) => isInside(comments, index + sign))) continue
      if (isInCode(lines.slice(start + width, end - width), lines.slice(end, end + 2))) continue
      for (let sign = index; sign < index + width; sign += 1) {
        found.push(sign + start, sign + end - width)
      }
    }
  }
  return found
}

interface List {
  markers: number[]
  last: number
  /** From one entry to the next: 1, or 0 where all have the same number. */
  step: number | null
  /** The editor counts a list through: with other numbers, it is text. */
  isCounted: boolean
  isAnnounced: boolean
  /** Text stands right below it. */
  isInText: boolean
}

/** "12. 3. Meeting" has none, but "1. 12. 3. Meeting". */
const MARKER = /^([ \t]*)(?:[-+*]|(\d{1,9})[.)](?![ \t]\d{1,2}\.[ \t](?!\d{1,2}\.[ \t])))(?=[ \t])/
/** A title, another entry, or words before a colon. */
const ANNOUNCES = /^(?:#|\*\*|[ \t]*(?:[-+*]|\d+[.)])[ \t])|[:：]\**\s*$/

/** An entry has others like it, or stands by itself: one in the middle of a text is a line of that. */
function listMarkers(text: string, comments: readonly Span[]): number[] {
  const changes = signsOfChange(text)
  const separators: number[] = []
  const lists: List[] = []
  const open = new Map<string, List>() // by indent and kind
  let start = 0
  let above = ''
  let isBelowBlank = false
  for (const line of text.split('\n')) {
    const [marker, indent, number] = MARKER.exec(line) ?? []
    if (isInside(comments, start)) {
      // no list
    } else if (SEPARATOR.test(line)) {
      for (let index = start; index < start + line.length; index += 1) separators.push(index)
    } else if (marker === undefined) {
      if (isBelowBlank && /^\S/.test(line)) open.clear()
      if (/^[^\s#>|]/.test(line)) for (const list of open.values()) list.isInText = true
    } else if (number !== undefined || !changes.includes(marker.at(-1)!)) {
      const kind = `${indent}${number === undefined ? '-' : '1'}`
      for (const other of open.keys()) if (other.length > kind.length) open.delete(other)
      const list = open.get(kind) ?? newList(above)
      if (list.markers.length === 0) lists.push(list)
      if (number !== undefined) countOn(list, Number(number))
      list.markers.push(start + marker.length - 1)
      open.set(kind, list)
    }
    isBelowBlank = line.trim() === ''
    if (!isBelowBlank) above = line
    start += line.length + 1
  }
  const isMeant = ({ markers, isCounted, isAnnounced, isInText }: List) =>
    isCounted && (markers.length > 1 || isAnnounced || !isInText)
  return [...separators, ...lists.filter(isMeant).flatMap(({ markers }) => markers)]
}

function newList(above: string): List {
  const isAnnounced = ANNOUNCES.test(above)
  return { markers: [], last: 0, step: null, isCounted: true, isAnnounced, isInText: false }
}

function countOn(list: List, number: number) {
  if (list.markers.length > 0) {
    list.step ??= number - list.last
    list.isCounted &&= number - list.last === list.step && (list.step === 0 || list.step === 1)
  }
  list.last = number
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

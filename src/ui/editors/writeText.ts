import type { JSONContent } from '@tiptap/core'
import { layoutOf, markedTextOf } from './textDocument.ts'
import { endsBlock, endsList, SEPARATOR } from './lineKinds.ts'
import type { MarkedText } from './textGrammar.ts'
import { fenceLength, fenceSpans, isInside, type Span, tokenSpans, withWholeTokens } from './verbatim.ts'
import { writeParagraph } from './writeParagraph.ts'

const MARKERS = { bulletList: ['-', '*', '+'], orderedList: ['.', ')'] }
const LARGEST_NUMBER = 999_999_999

/** Writes the editor's document as the text to store. */
export function writeText(document: JSONContent): string {
  return writeBlocks(document.content ?? [], false).join('\n')
}

interface WrittenList {
  type: keyof typeof MARKERS
  marker: string
  /** Of its last entry: what is indented as far belongs to it. Nothing belongs to an empty one. */
  width: number
  lines: string[]
}

/** The lines of a document or list entry. One line holds a whole variable, line breaks and all. */
function writeBlocks(blocks: readonly JSONContent[], isEntry: boolean): string[] {
  const lines: string[] = []
  let lastList: WrittenList | null = null
  for (let index = 0; index < blocks.length; ) {
    const block = blocks[index]
    const { blankLines } = layoutOf(block)
    if (block.type === 'paragraph') {
      const start = index
      while (blocks[index]?.type === 'paragraph') index += 1
      const written = writeParagraphs(blocks.slice(start, index), lastList)
      if (written.length === 0) continue
      const isFree = lastList && (endsList(written[0]) || !Number.isFinite(lastList.width))
      const least = isFree ? 0 : 1
      append(lines, written, Math.max(blankLines ?? 1, least))
      lastList = null
    } else {
      const list = writeList(block, lastList)
      const isFree = lastList !== null || endsBlock(lines.at(-1) ?? '')
      const least = isFree || canFollowText(list.lines[0]) ? 0 : 1
      append(lines, list.lines, Math.max(blankLines ?? (isEntry ? 0 : 1), least))
      lastList = list
      index += 1
    }
  }
  return lines
}

function append(lines: string[], added: readonly string[], blankLines: number) {
  if (lines.length > 0) for (let count = 0; count < blankLines; count += 1) lines.push('')
  for (const line of added) lines.push(line)
}

/** Right below text, a list needs text in its first entry, and begins with 1. */
function canFollowText(firstLine: string): boolean {
  return /^ *(?:[-+*]|1[.)]) +\S/.test(firstLine)
}

/**
 * Neighbouring paragraphs are written as one text: a fence or variable that begins in one and
 * ends in another holds them together, and two line breaks in a row set them apart.
 */
function writeParagraphs(paragraphs: readonly JSONContent[], lastList: WrittenList | null) {
  const lines: string[] = []
  for (const { text, marks, blankLines } of cutParagraphs(joinParagraphs(paragraphs))) {
    const isFirst = lines.length === 0
    const { markdown } = writeParagraph({ text, marks })
    const outside = isFirst && lastList ? limitIndent(markdown, lastList.width - 1) : markdown
    append(lines, splitLines(outside), blankLines)
  }
  return lines
}

function joinParagraphs(paragraphs: readonly JSONContent[]): MarkedText {
  let text = ''
  const marked: [number, Uint8Array][] = []
  for (const paragraph of paragraphs) {
    const part = markedTextOf(paragraph)
    if (part.text.trim() === '') continue
    const least = isFence(part.text) || isFence(text.slice(marked.at(-1)?.[0])) ? 0 : 1
    if (text) text += '\n'.repeat(Math.max(layoutOf(paragraph).blankLines ?? 1, least) + 1)
    marked.push([text.length, part.marks])
    text += part.text
  }
  const marks = new Uint8Array(text.length)
  for (const [start, part] of marked) marks.set(part, start)
  return { text, marks }
}

function isFence(text: string): boolean {
  const lines = text.split('\n')
  return fenceLength((index) => lines[index] ?? null) === lines.length
}

interface Part extends MarkedText {
  /** Above it. */
  blankLines: number
}

/** Cuts a text at its blank lines, and before and behind each fence. */
function cutParagraphs({ text, marks }: MarkedText): Part[] {
  const tokens = tokenSpans(text)
  const fences = fenceSpans(withWholeTokens(text, tokens))
  const whole = [...tokens, ...fences]
  const gaps: Span[] = []
  for (const { index, 0: gap } of text.matchAll(/(?:^|\n)(?:[ \t]*\n)+|\n(?:[ \t]*$)?/g)) {
    const end = index + gap.length
    const isBlank = gap.length > 1 || index === 0 || end === text.length
    const isBorder = fences.some((fence) => fence.start === end || fence.end === index)
    if ((isBlank || isBorder) && !isInside(whole, index)) gaps.push({ start: index, end })
  }

  const parts: Part[] = []
  let start = 0
  let blankLines = 0
  for (const gap of [...gaps, { start: text.length, end: text.length }]) {
    const end = gap.start
    if (end > start) {
      parts.push({ text: text.slice(start, end), marks: marks.subarray(start, end), blankLines })
    }
    start = gap.end
    blankLines = text.slice(gap.start, gap.end).split('\n').length - 2
  }
  return parts
}

function splitLines(markdown: string): string[] {
  const tokens = tokenSpans(markdown)
  if (tokens.length === 0) return markdown.split('\n')
  const lines: string[] = []
  let start = 0
  for (const { index } of markdown.matchAll(/\n/g)) {
    if (isInside(tokens, index)) continue
    lines.push(markdown.slice(start, index))
    start = index + 1
  }
  return [...lines, markdown.slice(start)]
}

/** Behind a list, a line that is indented like the list's text would belong to it. */
function limitIndent(markdown: string, most: number): string {
  const indent = /^[ \t]*/.exec(markdown)![0]
  const columns = indent.replaceAll('\t', '    ').length
  return columns > most ? ' '.repeat(most) + markdown.slice(indent.length) : markdown
}

function writeList(list: JSONContent, lastList: WrittenList | null): WrittenList {
  const type = list.type === 'orderedList' ? 'orderedList' : 'bulletList'
  const layout = layoutOf(list)
  // Two lists in a row with the same marker would be one.
  const markers = MARKERS[type].filter(
    (marker) => lastList?.type !== type || lastList.marker !== marker,
  )
  const marker = markers.find((sign) => sign === layout.marker) ?? markers[0]
  const indent = ' '.repeat(Math.min(layout.indent ?? 0, lastList ? lastList.width - 1 : 3))

  const lines: string[] = []
  let width = Number.POSITIVE_INFINITY
  let blankLines = 0
  for (const [index, entry] of (list.content ?? []).entries()) {
    const number = Math.min((list.attrs?.start ?? 1) + index, LARGEST_NUMBER)
    const sign = indent + (type === 'orderedList' ? number : '') + marker
    const written = writeBlocks(entry.content ?? [], true)
    // Spaces behind the marker would be layout; in a line of their own they are text.
    if (/^(?! {4})[ \t]/.test(written[0] ?? '')) written.unshift('')
    const [first = '', ...rest] = written
    const { width: wanted = 0, blankLines: above = blankLines } = layoutOf(entry)
    const least = sign.length + 1
    width = /^ |^$/.test(first) ? least : Math.min(Math.max(wanted, least), least + 3)
    const margin = ' '.repeat(width)
    append(
      lines,
      [writeFirstLine(sign.padEnd(width), first), ...rest.map((line) => line && margin + line)],
      above,
    )
    if (index > 0) blankLines = above
    if (written.length === 0) width = Number.POSITIVE_INFINITY
  }
  return { type, marker, width, lines }
}

function writeFirstLine(sign: string, text: string): string {
  if (text === '') return sign.trimEnd()
  return sign + (SEPARATOR.test(sign + text) ? text.replace(/\S/, '\\$&') : text)
}

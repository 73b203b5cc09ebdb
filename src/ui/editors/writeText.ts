import type { JSONContent } from '@tiptap/core'
import { allowsAnyList, endsList, SEPARATOR } from '../markdown/lineKinds.ts'
import { bytesAsText, createRoundMemory } from './roundMemory.ts'
import { layoutOf, markedTextOf } from './textDocument.ts'
import type { MarkedText } from './textGrammar.ts'
import {
  fenceLength,
  fenceSpans,
  isInside,
  type Span,
  tokenSpans,
  withWholeTokens,
} from './verbatim.ts'
import { writeParagraph, writtenStretches } from './writeParagraph.ts'

const MARKERS = { bulletList: ['-', '*', '+'], orderedList: ['.', ')'] }
const LARGEST_NUMBER = 999_999_999

// With each key only one paragraph changes.
const writtenParagraphs = createRoundMemory<string>()

/** Writes the editor's document as the text to store. */
export function writeText(document: JSONContent): string {
  writtenParagraphs.startRound()
  writtenStretches.startRound()
  return writeBlocks(document.content ?? [], false).join('\n')
}

function writeUnlessKnown({ text, marks }: MarkedText): string {
  return writtenParagraphs.answer(
    text + bytesAsText(marks),
    () => writeParagraph({ text, marks }).markdown,
  )
}

interface WrittenList {
  type: keyof typeof MARKERS
  marker: string
  /** Of its last entry: what is indented as far belongs to it. */
  width: number
  /** To an empty entry, only the very next line can belong. */
  endsEmpty: boolean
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
      const isFar = !lastList || (lastList.endsEmpty && blankLines !== 0)
      const mostIndent = isFar ? Number.POSITIVE_INFINITY : lastList!.width - 1
      const written = writeParagraphs(blocks.slice(start, index), mostIndent)
      if (written.length === 0) continue
      const isFree = lastList && (lastList.endsEmpty || endsList(written[0]))
      const least = isFree ? 0 : 1
      append(lines, written, Math.max(blankLines ?? 1, least))
      lastList = null
    } else {
      const list = writeList(block, lastList)
      const isFree = lastList !== null || allowsAnyList(lines.at(-1) ?? '')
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
function writeParagraphs(paragraphs: readonly JSONContent[], mostIndent: number): string[] {
  const lines: string[] = []
  for (const part of cutParagraphs(joinParagraphs(paragraphs))) {
    const limited = lines.length === 0 ? limitIndent(part, mostIndent) : part
    append(lines, splitLines(writeUnlessKnown(limited)), part.blankLines)
  }
  return lines
}

function joinParagraphs(paragraphs: readonly JSONContent[]): MarkedText {
  let text = ''
  let last = ''
  const marked: [number, Uint8Array][] = []
  for (const paragraph of paragraphs) {
    const part = markedTextOf(paragraph)
    if (part.text.trim() === '') continue
    const least = isFence(part.text) || isFence(last) ? 0 : 1
    if (text) text += '\n'.repeat(Math.max(layoutOf(paragraph).blankLines ?? 1, least) + 1)
    marked.push([text.length, part.marks])
    text += part.text
    last = part.text
  }
  const marks = new Uint8Array(text.length)
  for (const [start, part] of marked) marks.set(part, start)
  return { text, marks }
}

function isFence(text: string): boolean {
  if (!/^ {0,3}(?:```|~~~)/.test(text)) return false
  const lines = text.split('\n')
  return fenceLength((index) => lines[index] ?? null) === lines.length
}

interface Part extends MarkedText {
  /** Above it. */
  blankLines: number
}

/** Cuts a text at its blank lines, and before and behind each fence. */
function cutParagraphs({ text, marks }: MarkedText): Part[] {
  const lines = withWholeTokens(text, tokenSpans(text))
  const fences = fenceSpans(lines)
  const gaps: Span[] = []
  for (const { index, 0: gap } of lines.matchAll(/(?:^|\n)(?:[ \t]*\n)+|\n(?:[ \t]*$)?/g)) {
    const end = index + gap.length
    const isBlank = gap.length > 1 || index === 0 || end === text.length
    const isBorder = fences.some((fence) => fence.start === end || fence.end === index)
    if ((isBlank || isBorder) && !isInside(fences, index)) gaps.push({ start: index, end })
  }

  const parts: Part[] = []
  let start = 0
  let blankLines = 0
  for (const gap of [...gaps, { start: text.length, end: text.length }]) {
    const part = text.slice(start, gap.start)
    if (/[^ \t]/.test(part)) {
      parts.push({ text: part, marks: marks.subarray(start, gap.start), blankLines })
    }
    start = gap.end
    blankLines = text.slice(gap.start, gap.end).split('\n').length - 2
  }
  return parts
}

function splitLines(markdown: string): string[] {
  let end = -1
  return withWholeTokens(markdown, tokenSpans(markdown))
    .split('\n')
    .map(({ length }) => {
      const start = end + 1
      end = start + length
      return markdown.slice(start, end)
    })
}

/** Behind a list, a line that is indented like the list's text would belong to it. */
function limitIndent({ text, marks }: MarkedText, most: number): MarkedText {
  const indent = /^[ \t]*/.exec(text)![0]
  if (indent.replaceAll('\t', '    ').length <= most) return { text, marks }
  return { text: text.slice(indent.length), marks: marks.subarray(indent.length) }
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
  let width = 0
  let endsEmpty = false
  let blankLines = 0
  for (const [index, entry] of (list.content ?? []).entries()) {
    const number = Math.min((list.attrs?.start ?? 1) + index, LARGEST_NUMBER)
    const sign = indent + (type === 'orderedList' ? number : '') + marker
    const written = writeBlocks(entry.content ?? [], true)
    const [start = ''] = written
    // Right behind the marker, spaces would be layout, and dashes a separator.
    const isMistakable = /^(?! {4})[ \t]/.test(start) || SEPARATOR.test(`${sign} ${start}`)
    const [first = '', ...rest] = isMistakable ? ['', ...written] : written
    const { width: wanted = 0, blankLines: above = blankLines } = layoutOf(entry)
    const least = sign.length + 1
    width = /^ |^$/.test(first) ? least : Math.min(Math.max(wanted, least), least + 3)
    const firstLine = first ? sign.padEnd(width) + first : sign
    const margin = ' '.repeat(width)
    append(lines, [firstLine, ...rest.map((line) => line && margin + line)], above)
    if (index > 0) blankLines = above
    endsEmpty = written.length === 0
  }
  return { type, marker, width, endsEmpty, lines }
}

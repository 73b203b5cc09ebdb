import type { JSONContent } from '@tiptap/core'
import { fenceLength, hasOpenFence } from './fences.ts'
import { allowsAnyList, endsList, endsSentence, SEPARATOR } from './lineKinds.ts'
import { areUntouched, layoutOf, markedTextOf, remembered, sourceOf } from './textDocument.ts'
import { BOLD, ITALIC, type MarkedText } from './textGrammar.ts'
import { fenceSpans, isInside, type Span, tokenSpans, withWholeTokens } from './verbatim.ts'
import { withoutEscaped, writeParagraph, writtenStretches } from './writeParagraph.ts'

const MARKERS = { bulletList: ['-', '*', '+'], orderedList: ['.', ')'] }
const LARGEST_NUMBER = 999_999_999

/** Writes the editor's document as the text to store. */
export function writeText(document: JSONContent): string {
  writtenStretches.startRound()
  const text = writeBlocks(document.content ?? [], false).join('\n')
  const { above = '', below = '' } = layoutOf(document)
  return text && above + text + below
}

interface WrittenList {
  type: keyof typeof MARKERS
  marker: string
  /** With the marker and indent that it was read with. */
  isInPlace: boolean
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
    const above = blocks[index - 1]
    const isUntouched = lastList?.isInPlace !== false && areUntouched(above, block)
    const { blankLines } = layoutOf(block)
    if (block.type === 'paragraph') {
      const start = index
      while (blocks[index]?.type === 'paragraph') index += 1
      const isFar = isUntouched || !lastList || (lastList.endsEmpty && blankLines !== 0)
      const mostIndent = isFar ? Number.POSITIVE_INFINITY : lastList!.width - 1
      const written = writeParagraphs(blocks.slice(start, index), mostIndent)
      if (written.length === 0) continue
      // An entry takes in the line below its text.
      const isFree = isUntouched || (lastList && (endsWithoutText(above) || endsList(written[0])))
      const least = isFree ? 0 : 1
      append(lines, written, Math.max(blankLines ?? 1, least))
      lastList = null
    } else {
      const isFirst = lastList === null || isUntouched
      const list: WrittenList = isFirst ? writeFirstList(block) : writeList(block, lastList)
      const isFree =
        lastList !== null ||
        isUntouched ||
        allowsAnyList(lines.at(-1) ?? '') ||
        (above !== undefined && isCode(above))
      const least = isFree || canFollowText(list.lines[0]) ? 0 : 1
      append(lines, list.lines, Math.max(blankLines ?? (isEntry ? 0 : 1), least))
      lastList = list
      index += 1
    }
  }
  return lines
}

function endsWithoutText({ type, content = [] }: JSONContent): boolean {
  const last = content.at(-1)
  if (type === 'paragraph' || !last) return content.length === 0
  return endsWithoutText(last)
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
 * Neighbouring paragraphs that a fence or variable holds together, since it begins in one and
 * ends in another, are written as one text.
 */
function writeParagraphs(paragraphs: readonly JSONContent[], mostIndent: number): string[] {
  const lines: string[] = []
  let last: JSONContent | null = null
  let margin = ''
  const missing = new Map<RegExp, number>()
  for (let start = 0, end = 0; start < paragraphs.length; start = end) {
    end = endOfGroup(paragraphs, start, missing)
    const group = paragraphs.slice(start, end)
    const content = end - start > 1 ? joinParagraphs(group) : contentOf(group[0])
    if (isBlank(content.text)) continue
    if (lines.length === 0) margin = marginOf(content, mostIndent)
    else if (!content.text.startsWith(margin)) margin = ''
    const limited = margin ? withoutMargin(content, margin) : content
    const isAlone = limited === content && end - start === 1
    const isFree =
      isCode(group[0]) || (last && isCode(last)) || areUntouched(paragraphs[start - 1], group[0])
    append(
      lines,
      isAlone ? writeAlone(group[0]) : writeContent(limited),
      Math.max(layoutOf(group[0]).blankLines ?? 1, isFree ? 0 : 1),
    )
    last = group.at(-1)!
  }
  return lines
}

const contentOf = remembered(markedTextOf)

const writeAlone = remembered((paragraph) => {
  const source = sourceOf(paragraph)
  return source === null ? writeContent(contentOf(paragraph)) : splitLines(source)
})

/** Two line breaks in a row set paragraphs apart. */
function writeContent(content: MarkedText): string[] {
  const lines: string[] = []
  for (const part of cutParagraphs(content)) {
    const margin = isStory(part) ? marginOf(part, 3) : ''
    const { markdown } = writeParagraph(margin ? withoutMargin(part, margin) : part)
    append(lines, splitLines(markdown), part.blankLines)
  }
  return lines
}

/** Indented lines would lose their bold and italic words as code: rather, sentences lose their indent. */
function isStory({ text, marks }: MarkedText): boolean {
  const [indented] = /^(?:[ \t].*\n?)*/.exec(text)!
  const hasFormats = marks.subarray(0, indented.length).some((mark) => mark & (BOLD | ITALIC))
  return hasFormats && endsSentence(indented)
}

const VARIABLE_END = /\}\}/
const FENCE_END = /^ {0,3}(?:`{3,}|~{3,})[ \t]*$/m

/** What may end the variable or fence that a paragraph leaves open; null when there is none. */
const closerOf = remembered((paragraph) => {
  const signs = withoutEscaped(contentOf(paragraph))
  if (signs.lastIndexOf('{{') > signs.lastIndexOf('}}')) return VARIABLE_END
  return hasOpenFence(signs) ? FENCE_END : null
})

/** `missing` notes from where on an end stands nowhere: it is searched for only once. */
function endOfGroup(
  paragraphs: readonly JSONContent[],
  start: number,
  missing: Map<RegExp, number>,
): number {
  let end = start + 1
  for (let closer = closerOf(paragraphs[start]); closer; closer = closerOf(paragraphs[end - 1])) {
    if (end >= (missing.get(closer) ?? Number.POSITIVE_INFINITY)) break
    const found = paragraphs.findIndex(
      (paragraph, index) => index >= end && closer!.test(contentOf(paragraph).text),
    )
    if (found < 0) {
      missing.set(closer, end)
      break
    }
    end = found + 1
  }
  if (end === start + 1) return end

  const joined = joinParagraphs(paragraphs.slice(start, end))
  const signs = withoutEscaped(joined)
  const tokens = tokenSpans(signs)
  const whole = [...tokens, ...fenceSpans(withWholeTokens(signs, tokens))]
  const apart = joined.starts.findIndex((border, index) => index > 0 && !isInside(whole, border))
  return apart < 0 ? end : start + apart
}

interface JoinedText extends MarkedText {
  /** Where each paragraph begins in it. */
  starts: number[]
}

function joinParagraphs(paragraphs: readonly JSONContent[]): JoinedText {
  let text = ''
  let last: JSONContent | null = null
  const starts: number[] = []
  for (const paragraph of paragraphs) {
    const part = contentOf(paragraph).text
    if (last && !isBlank(part)) {
      const least = isCode(paragraph) || isCode(last) ? 0 : 1
      text += '\n'.repeat(Math.max(layoutOf(paragraph).blankLines ?? 1, least) + 1)
    }
    starts.push(text.length)
    if (isBlank(part)) continue
    text += part
    last = paragraph
  }
  const marks = new Uint8Array(text.length)
  for (const [index, paragraph] of paragraphs.entries()) {
    const part = contentOf(paragraph)
    if (!isBlank(part.text)) marks.set(part.marks, starts[index])
  }
  return { text, marks, starts }
}

function isBlank(text: string): boolean {
  return /^[ \t\n]*$/.test(text)
}

/** Whether a paragraph is a whole fence. */
const isCode = remembered((paragraph) => {
  const { text } = contentOf(paragraph)
  if (!/^ {0,3}(?:```|~~~)/.test(text)) return false
  const lines = text.split('\n')
  return fenceLength((index) => lines[index] ?? null) === lines.length
})

interface Part extends MarkedText {
  /** Above it. */
  blankLines: number
}

/** Cuts a text at its blank lines, and before and behind each fence. */
function cutParagraphs(content: MarkedText): Part[] {
  const { text, marks } = content
  const signs = withoutEscaped(content)
  const lines = withWholeTokens(signs, tokenSpans(signs))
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
function marginOf({ text }: MarkedText, most: number): string {
  const [indent] = /^[ \t]*/.exec(text)!
  return indent.replaceAll('\t', '    ').length <= most ? '' : indent
}

/** All lines move by as much, or code would lose its shape. */
function withoutMargin({ text, marks }: MarkedText, margin: string): MarkedText {
  const kept = new Uint8Array(text.length).fill(1)
  for (const { index, 0: indent } of withWholeTokens(text, tokenSpans(text)).matchAll(
    /^[ \t]+/gm,
  )) {
    let end = 0
    while (end < indent.length && indent[end] === margin[end]) end += 1
    kept.fill(0, index, index + end)
  }
  const isKept = (_: unknown, index: number) => kept[index] === 1
  return { text: text.split('').filter(isKept).join(''), marks: marks.filter(isKept) }
}

const writeEntry = remembered(({ content = [] }) => writeBlocks(content, true))
const writeFirstList = remembered((list) => writeList(list, null))

function writeList(list: JSONContent, lastList: WrittenList | null): WrittenList {
  const type = list.type === 'orderedList' ? 'orderedList' : 'bulletList'
  const layout = layoutOf(list)
  // Two lists in a row with the same marker would be one.
  const markers = MARKERS[type].filter(
    (marker) => lastList?.type !== type || lastList.marker !== marker,
  )
  const marker = markers.find((sign) => sign === layout.marker) ?? markers[0]
  const indent = ' '.repeat(Math.min(layout.indent ?? 0, lastList ? lastList.width - 1 : 3))
  const isInPlace = marker === layout.marker && indent.length === layout.indent
  const source = isInPlace ? sourceOf(list) : null

  const lines: string[] = []
  let width = 0
  let endsEmpty = false
  let blankLines = 0
  for (const [index, entry] of (list.content ?? []).entries()) {
    const step = layout.repeats ? 0 : index
    const number = Math.min((list.attrs?.start ?? 1) + step, LARGEST_NUMBER)
    const sign = indent + (type === 'orderedList' ? number : '') + marker
    const written = writeEntry(entry)
    const [start = ''] = written
    // Right behind the marker, spaces would be layout, and dashes a separator.
    const isMistakable = /^(?! {4})[ \t]/.test(start) || SEPARATOR.test(`${sign} ${start}`)
    const [first = '', ...rest] = isMistakable ? ['', ...written] : written
    const { width: wanted = 0, blankLines: above = blankLines, index: place } = layoutOf(entry)
    const least = sign.length + 1
    width = /^ |^$/.test(first) ? least : Math.min(Math.max(wanted, least), least + 3)
    const firstLine = first ? sign.padEnd(width) + first : sign
    const margin = ' '.repeat(width)
    const known = isInPlace && place === index ? sourceOf(entry) : null
    const source = known?.search(/\S/) === indent.length ? known : null
    const own = () => [firstLine, ...rest.map((line) => line && margin + line)]
    append(lines, source === null ? own() : splitLines(source), above)
    if (index > 0) blankLines = above
    endsEmpty = written.length === 0
  }
  return {
    type,
    marker,
    isInPlace,
    width,
    endsEmpty,
    lines: source === null ? lines : splitLines(source),
  }
}

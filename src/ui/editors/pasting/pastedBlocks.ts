// The paragraphs, lists, tables and code of pasted HTML, each as markdown.

import { taskBox as boxSign } from '../../../shared/markdown/writtenText.ts'
import { addInline, type InlineText, inlineMarkdown, SKIPPED } from './pastedInline.ts'
import { isDrawn } from './wordProcessors.ts'

const BLOCKS =
  'address, article, aside, blockquote, dd, details, div, dl, dt, figcaption, figure, footer, form, h1, h2, h3, h4, h5, h6, header, hr, li, main, nav, ol, p, pre, section, summary, table, ul'

interface Block {
  markdown: string
  /** Whether there is room above and below it. Without any between them, two are lines. */
  above: boolean
  below: boolean
}

const line = (markdown: string): Block => ({ markdown, above: false, below: false })
const part = (markdown: string): Block => ({ markdown, above: true, below: true })

export function joinBlocks(blocks: readonly Block[]): string {
  let text = ''
  let emptyLines = 0
  let hasRoom = false
  let isBox = false
  for (const { markdown, above, below } of blocks) {
    hasRoom ||= above
    if (markdown) {
      const newLines = 1 + (hasRoom ? 1 : emptyLines)
      // Some pages have a box and its words as two columns.
      if (text) text += isBox && newLines === 1 ? ' ' : '\n'.repeat(newLines)
      text += markdown
      isBox = /^[☐☑]$/.test(markdown)
      emptyLines = 0
      hasRoom = false
    } else {
      emptyLines += 1
    }
    hasRoom ||= below
  }
  return text
}

export function readBlocks(parent: Element): Block[] {
  const blocks: Block[] = []
  let inline: InlineText = { signs: [], marks: [] }
  function endText() {
    blocks.push(...textBlocks(inline))
    inline = { signs: [], marks: [] }
  }
  for (const node of parent.childNodes) {
    if (!(node instanceof Element) || !(node.matches(BLOCKS) || node.querySelector(BLOCKS))) {
      addInline(inline, node)
    } else if (!node.matches(SKIPPED)) {
      endText()
      blocks.push(...readBlock(node as HTMLElement))
    }
  }
  endText()
  return blocks
}

/** A text, with the empty lines above and below it. */
function textBlocks(inline: InlineText): Block[] {
  if (inline.signs.length === 0) return []
  // A last line break only ends its line.
  const text = inline.signs.join('').replace(/\n$/, '')
  const markdown = inlineMarkdown(inline)
  const emptyLines = (space: string) => Array.from(space.matchAll(/\n/g), () => line(''))
  return [
    ...emptyLines(text.slice(0, text.length - text.trimStart().length)),
    line(markdown),
    ...emptyLines(markdown && text.slice(text.trimEnd().length)),
  ]
}

function readBlock(element: HTMLElement): Block[] {
  const name = element.localName
  if (name === 'hr') return [part('---')]
  if (name === 'pre') return [part(isIndentedText(element) ? indented(element) : fence(element))]
  if (name === 'table') return readTable(element as HTMLTableElement)
  if (/^[uo]l$/.test(name)) {
    return [{ ...part(readList(element)), above: !element.matches('li > *') }]
  }
  const inner = readBlocks(element)
  if (inner.length === 0) return inner
  if (name === 'blockquote') {
    const lines = joinBlocks(inner).split('\n')
    return [part(lines.map((line) => `> ${line}`.trimEnd()).join('\n'))]
  }
  const title = /^h[1-6]$/.test(name) && onOneLine(inner)
  if (title) return [part(`${'#'.repeat(Number(name[1]))} ${title}`)]
  inner[0].above ||= hasRoom(element, 'marginTop')
  inner.at(-1)!.below ||= hasRoom(element, 'marginBottom')
  return inner
}

/** Mails, notes and many letters have a paragraph for each line, without room between them. */
function hasRoom(element: HTMLElement, side: 'marginTop' | 'marginBottom'): boolean {
  if (element.matches('li > p:has(+ :is(ul, ol)), td > p:only-child')) return false
  const { marginTop, marginBottom } = element.style
  if (!marginTop && !marginBottom) return element.matches('p, dl, figure')
  // Of any unit: word processors write ".0001pt".
  return Number.parseFloat(element.style[side]) > 0.01
}

function onOneLine(blocks: readonly Block[], lineBreak = ' '): string {
  // In a table's cell, "- 500 mg" would be less than nothing. Where no list begins, "12. May" is safe.
  const text = joinBlocks(blocks)
    .replace(/(?<=^ *(?:-|\d+\.) )\[([ x])\] /gm, (_, tick) => boxSign(tick === 'x'))
    .replace(/^ *- ([☐☑])?/gm, (_, box) => box ?? '• ')
    .replace(/^(\d*)\\(?=[.)]|[+*-] )/gm, '$1')
  return text
    .trim()
    .replace(/ {2,}/g, ' ')
    .replace(/\s*\n\s*/g, lineBreak)
}

/** The editor counts a list through: with other numbers, or letters, it is text. */
function readList(list: Element): string {
  const entries = Array.from(list.children as HTMLCollectionOf<HTMLElement>)
  let next: number | null = null
  let isCounted = true
  const markers = entries.map((entry) => {
    if (list.localName === 'ul') return '-'
    if (entry.localName !== 'li') return '1.'
    const number = numberIn(entry, 'value') ?? next ?? numberIn(list, 'start') ?? 1
    const marker = entry.dataset.label ?? `${numeral(number, entry)}.`
    isCounted &&= marker.slice(0, -1) === String(next ?? number)
    next = number + 1
    return marker
  })
  const written = entries.map((entry, index) => {
    const margin = ' '.repeat(markers[index].length + 1)
    const indent = (text: string) => text.replace(/\n(?=.)/g, `\n${margin}`)
    // A part of a list may begin with one that stands in its first entry.
    if (entry.localName !== 'li') return margin + indent(readList(entry))
    const marker = isCounted ? markers[index] : markers[index].replace(/(?<=^\d+)(?=[.)]$)/, '\\')
    return `${marker} ${taskBox(entry)}${indent(joinBlocks(readBlocks(entry)))}`
  })
  return written.join('\n')
}

const ROMAN = ['i', 'ii', 'iii', 'iv', 'v', 'vi', 'vii', 'viii', 'ix', 'x', 'xi', 'xii']

/** Contracts and manuals have letters below their numbers, and name them in their text. */
function numeral(number: number, entry: Element): string {
  const { type, style } = entry.parentElement as HTMLOListElement
  const kind = (entry as HTMLElement).style.listStyleType || style.listStyleType || type
  const letters = /alpha|latin|^a$/i.test(kind) ? [...'abcdefghijklmnopqrstuvwxyz'] : []
  const written = (/roman|^i$/i.test(kind) ? ROMAN : letters)[number - 1] ?? String(number)
  return /^[AIu]/.test(kind) ? written.toUpperCase() : written
}

function numberIn(element: Element, attribute: string): number | null {
  const number = Number.parseInt(element.getAttribute(attribute) ?? '', 10)
  return Number.isNaN(number) ? null : number
}

function taskBox(entry: HTMLElement): string {
  const box = entry.querySelector(
    ':scope > [type=checkbox], :scope > :first-child > [type=checkbox]',
  )
  const ticked = box
    ? String(box.hasAttribute('checked'))
    : entry.ariaChecked || entry.style.getPropertyValue('--en-checked')
  if (!ticked) return ''
  return ticked === 'true' ? '[x] ' : '[ ] '
}

/** Mails lay out their whole text with tables, and a single column is just lines. */
function readTable(table: HTMLTableElement): Block[] {
  const rows = Array.from(table.rows, ({ cells }) => [...cells])
  const lines = codeLines(rows)
  if (lines) return [part(fenced(lines.join('\n'), ''))]
  const hasLines = isDrawn(table)
  const isFilled = (cell: Element) => hasLines || cell.textContent.trim() !== ''
  const isLayout =
    rows.every((cells) => cells.filter(isFilled).length < 2) ||
    table.querySelector('table, pre') !== null ||
    (!hasLines && table.querySelector('ul, ol, p ~ p, div ~ div') !== null)
  if (isLayout) {
    const cells = rows.flat().map(readBlocks)
    return cells.filter((blocks) => blocks.some(({ markdown }) => markdown)).flat()
  }
  const texts = textsInColumns(rows)
  const written = texts.map((row) => `| ${row.join(' | ')} |`)
  const border = `|${' --- |'.repeat(texts[0].length)}`
  return [part(written.toSpliced(1, 0, border).join('\n'))]
}

/** Markdown has no merged cells: what one of them reaches over is empty. */
function textsInColumns(rows: readonly HTMLTableCellElement[][]): string[][] {
  const texts: string[][] = rows.map(() => [])
  let width = 0
  for (const [index, cells] of rows.entries()) {
    let column = 0
    for (const cell of cells) {
      while (texts[index][column] !== undefined) column += 1
      for (const below of texts.slice(index + 1, index + cell.rowSpan)) {
        for (let reached = 0; reached < cell.colSpan; reached += 1) below[column + reached] = ''
      }
      texts[index][column] = onOneLine(readBlocks(cell), '<br>').replaceAll('|', '\\|')
      width = Math.max(width, column + 1)
      column += cell.colSpan
    }
  }
  return texts.map((row) => Array.from({ length: width }, (_, column) => row[column] ?? ''))
}

/** Some pages show code as a table, with the numbers of its lines beside it. */
function codeLines(rows: readonly HTMLTableCellElement[][]): string[] | null {
  const lines = rows.map((cells) => {
    const isNumbered = cells.slice(0, -1).every(({ textContent }) => /^[\d\s]*$/.test(textContent))
    return isNumbered ? linesAsTyped(cells.at(-1)) : []
  })
  const isCode = lines.length > 0 && lines.every(({ length }) => length > 0)
  return isCode ? lines.flat() : null
}

/** Of a cell that keeps the spaces in all of its lines: it is one of them, or has an element for each. */
function linesAsTyped(cell?: HTMLElement): string[] {
  if (!cell) return []
  const elements = [cell, ...cell.querySelectorAll('div')]
  const lines = elements.filter(({ style }) => style.whiteSpace === 'pre')
  const texts = lines.map(({ textContent }) => textContent)
  const isAll = texts.join('').trim() === cell.textContent.trim()
  return isAll ? texts.map((text) => text.replaceAll('\u00A0', ' ').trimEnd()) : []
}

/** As this window shows it. Other pages have code there. */
function isIndentedText(element: Element): boolean {
  return (
    !element.querySelector('code') && element.closest('.markdown-text, .markdown-part') !== null
  )
}

function indented(element: Element): string {
  return codeText(element)
    .trimEnd()
    .replace(/^(?=.)/gm, '    ')
}

function fence(element: Element): string {
  const parts = element.querySelectorAll('code')
  // Beside it, chats have the name of its language.
  const isBeside = parts.length === 1 && parts[0].closest('pre > div') !== null
  const code = codeText(isBeside ? parts[0] : element)
    .replace(/^\n/, '')
    .trimEnd()
  const classes = `${element.className} ${parts[0]?.className ?? ''}`
  const language = /\blang(?:uage)?-([\w+#-]+)/.exec(classes)?.[1] ?? ''
  return fenced(code, language)
}

function fenced(code: string, language: string): string {
  const rows = Array.from(code.matchAll(/`{3,}/g), ([row]) => row.length)
  const marker = '`'.repeat(Math.max(2, ...rows) + 1)
  return `${marker}${language}\n${code}\n${marker}`
}

/** Lines of code end with a line break, a `<br>` or their element. */
function codeText(node: Node): string {
  if (node instanceof Text) return node.data
  if (!(node instanceof Element) || node.matches(SKIPPED)) return ''
  if (node.localName === 'br') return '\n'
  const text = Array.from(node.childNodes, codeText).join('')
  return node.matches(BLOCKS) && !text.endsWith('\n') ? `${text}\n` : text
}

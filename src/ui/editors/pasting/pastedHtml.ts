// Formatted text from pages and word processors, as the markdown that says the same. What
// markdown has no sign for becomes plain text.

import { writtenText } from '../../../shared/markdown/writtenText.ts'
import { lastCopiedText } from '../../markdown/lastCopy.ts'
import { addInline, type InlineText, inlineMarkdown, SKIPPED } from './pastedInline.ts'
import { markWordLists } from './wordLists.ts'

/** Whether it comes from a code editor, where the text itself may be markdown. */
export function isSourceText(html: string): boolean {
  const { children } = new DOMParser().parseFromString(html, 'text/html').body
  const [first] = children
  return (
    children.length === 1 &&
    (first.localName === 'pre' || (first as HTMLElement).style.whiteSpace === 'pre')
  )
}

const FORMULA =
  /<math\b(?:(?!<\/math>)[\s\S])*?<annotation[^>]*>([^<]*)<\/annotation>[\s\S]*?<\/math>/g

/** Puts its source in the place of each formula that has one: the bare letters of x² are x2. */
export function withFormulaSources(html: string): string {
  return html.replace(FORMULA, '$1')
}

/** Formatted text as markdown; null where its plain form says as much. */
export function pastedMarkdown(clipboard: DataTransfer): string | null {
  const html = clipboard.getData('text/html')
  if (!html || isSourceText(html)) return null
  const { body } = new DOMParser().parseFromString(withFormulaSources(html), 'text/html')
  const markdown = htmlToMarkdown(body)
  const letters = (text: string) => text.replace(/\s/g, '')
  const written = letters(markdown.replace(/\\([!-/:-@[-`{-~])/g, '$1'))
  const plain = letters(clipboard.getData('text/plain'))
  if (written === '' || written === plain) return null
  const copied = copiedHere(markdown)
  if (!copied) return markdown
  const text = writtenText(copied)
  return letters(text) === plain ? null : text
}

/** The text that was copied from a preview in this window, if that is what the HTML says. */
export function copiedHere(markdown: string): string | null {
  const copy = lastCopiedText()
  // Reading a long one again takes a moment, and a much shorter one can't be it.
  if (!copy || markdown.length * 5 < copy.text.length) return null
  const { body } = new DOMParser().parseFromString(copy.html, 'text/html')
  // On the clipboard, browsers complete the addresses: "https://a.example" ends with a slash.
  for (const link of body.querySelectorAll('a')) link.setAttribute('href', link.href)
  return htmlToMarkdown(body) === markdown ? copy.text : null
}

export function htmlToMarkdown(html: HTMLElement): string {
  // An editor's own text, as it stands there.
  if (html.querySelector('[data-pm-slice]')) html.style.whiteSpace = 'pre-wrap'
  markWordLists(html)
  return joinBlocks(readBlocks(html)).trimEnd()
}

const BLOCKS =
  'address, article, aside, blockquote, dd, details, div, dl, dt, figcaption, figure, footer, form, h1, h2, h3, h4, h5, h6, header, hr, li, main, nav, ol, p, pre, section, summary, table, ul'

interface Block {
  markdown: string
  /** Stands right below another line, as in mails and lists. */
  isLine: boolean
}

function joinBlocks(blocks: readonly Block[]): string {
  let markdown = ''
  for (const [index, block] of blocks.entries()) {
    if (index > 0) markdown += block.isLine && blocks[index - 1].isLine ? '\n' : '\n\n'
    markdown += block.markdown
  }
  return markdown
}

function readBlocks(parent: Element): Block[] {
  const isLine = parent.matches('div, li, li > p:has(+ :is(ul, ol))')
  const blocks: Block[] = []
  let inline: InlineText = { signs: [], marks: [] }
  function endText() {
    const markdown = inlineMarkdown(inline)
    if (markdown) blocks.push({ markdown, isLine })
    inline = { signs: [], marks: [] }
  }
  for (const node of parent.childNodes) {
    if (!(node instanceof Element) || !(node.matches(BLOCKS) || node.querySelector(BLOCKS))) {
      addInline(inline, node)
    } else if (!node.matches(SKIPPED)) {
      endText()
      blocks.push(...readBlock(node))
    }
  }
  endText()
  if (blocks.length === 0 && parent.matches('div:has(> br)')) blocks.push({ markdown: '', isLine })
  return blocks
}

function readBlock(element: Element): Block[] {
  const name = element.localName
  const block = (markdown: string) => [{ markdown, isLine: false }]
  if (name === 'hr') return block('---')
  if (name === 'pre') return block(fence(element))
  if (name === 'table') return readTable(element as HTMLTableElement)
  if (/^[uo]l$/.test(name)) {
    return [{ markdown: readList(element), isLine: element.matches('li > *') }]
  }
  const inner = readBlocks(element)
  if (inner.length === 0) return inner
  if (name === 'blockquote') {
    const lines = joinBlocks(inner).split('\n')
    return block(lines.map((line) => (line ? `> ${line}` : '>')).join('\n'))
  }
  if (!/^h[1-6]$/.test(name)) return inner
  return block(`${'#'.repeat(Number(name[1]))} ${onOneLine(inner)}`)
}

function onOneLine(blocks: readonly Block[]): string {
  return joinBlocks(blocks)
    .trim()
    .replace(/\s*\n\s*/g, ' ')
}

/** The editor counts every list from 1: with other numbers, it is text. */
function readList(list: Element): string {
  let number = numberIn(list, 'start') ?? 1
  let isCounted = number === 1
  const lines: string[] = []
  for (const entry of list.children) {
    const given = numberIn(entry, 'value') ?? number
    isCounted &&= given === number
    number = given
    const marker = list.localName === 'ul' ? '-' : `${number}.`
    const margin = ' '.repeat(marker.length + 1)
    const indent = (text: string) => text.replace(/\n(?=.)/g, `\n${margin}`)
    // Word processors put one list right into another.
    if (/^[uo]l$/.test(entry.localName)) {
      lines.push(margin + indent(readList(entry)))
    } else {
      const written = isCounted ? marker : marker.replace('.', '\\.')
      lines.push(`${written} ${taskBox(entry)}${indent(joinBlocks(readBlocks(entry)))}`)
      number += 1
    }
  }
  return lines.join('\n')
}

function numberIn(element: Element, attribute: string): number | null {
  const number = Number.parseInt(element.getAttribute(attribute) ?? '', 10)
  return Number.isNaN(number) ? null : number
}

function taskBox(entry: Element): string {
  const box = entry.querySelector(
    ':scope > [type=checkbox], :scope > :first-child > [type=checkbox]',
  )
  if (!box) return ''
  return box.hasAttribute('checked') ? '[x] ' : '[ ] '
}

/** Mails lay out their whole text with tables, and a single column is just lines. */
function readTable(table: HTMLTableElement): Block[] {
  const rows = Array.from(table.rows, ({ cells }) => [...cells])
  const lines = codeLines(rows)
  if (lines) return [{ markdown: fenced(lines.join('\n'), ''), isLine: false }]
  const isDrawn = Number(table.border) > 0
  const isLayout =
    rows.every((cells) => cells.length < 2) ||
    table.querySelector('table, ul, ol, pre') !== null ||
    (!isDrawn && table.querySelector('p ~ p, div ~ div') !== null)
  if (isLayout) {
    return rows.flat().flatMap((cell) => {
      const blocks = readBlocks(cell)
      return blocks.length === 1 ? [{ ...blocks[0], isLine: true }] : blocks
    })
  }
  const texts = textsInColumns(rows)
  const written = texts.map((row) => `| ${row.join(' | ')} |`)
  const border = `|${' --- |'.repeat(texts[0].length)}`
  return [{ markdown: written.toSpliced(1, 0, border).join('\n'), isLine: false }]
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
      texts[index][column] = onOneLine(readBlocks(cell)).replaceAll('|', '\\|')
      width = Math.max(width, column + 1)
      column += cell.colSpan
    }
  }
  return texts.map((row) => Array.from({ length: width }, (_, column) => row[column] ?? ''))
}

/** Some pages show code as a table, with the number of each line beside it. */
function codeLines(rows: readonly HTMLTableCellElement[][]): string[] | null {
  const isCode = rows.every((cells) => {
    const numbers = cells.slice(0, -1).map((cell) => cell.textContent.trim())
    const isNumbered = numbers.every((number) => /^\d*$/.test(number))
    return isNumbered && cells.at(-1)?.style.whiteSpace === 'pre'
  })
  return isCode && rows.length > 0 ? rows.map((cells) => cells.at(-1)!.textContent) : null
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

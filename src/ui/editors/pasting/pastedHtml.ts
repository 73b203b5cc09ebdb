// Formatted text from pages and word processors, as the markdown that says the same. What
// markdown has no sign for becomes plain text.

import { writtenText } from '../../../shared/markdown/writtenText.ts'
import { lastCopiedText } from '../../markdown/lastCopy.ts'
import { addInline, type InlineText, inlineMarkdown, SKIPPED } from './pastedInline.ts'
import { isDrawn, markWordLists, readSymbols } from './wordProcessors.ts'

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
const STYLE_SHEET = /<style[^>]*>([\s\S]*?)<\/style>/gi

/** Notes what the window's policy drops: the sources of formulas, and which paragraphs are lines. */
export function prepared(html: string): string {
  const withSources = html.replace(FORMULA, '$1')
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(Array.from(html.matchAll(STYLE_SHEET), ([, text]) => text).join('\n'))
  const lines = Array.from(sheet.cssRules).flatMap((rule) =>
    rule instanceof CSSStyleRule && Number.parseFloat(rule.style.marginBottom) < NO_SPACE
      ? Array.from(rule.selectorText.matchAll(/\bp\.([\w-]+)/g), ([, name]) => name)
      : [],
  )
  if (lines.length === 0) return withSources
  const line = new RegExp(`<p(?=\\s+class=["']?(?:${lines.join('|')})\\b)`, 'gi')
  return withSources.replace(line, '<p data-line')
}

/** Of any unit: word processors write ".0001pt". */
const NO_SPACE = 0.01

/** Mails, notes and many letters have a paragraph for each line, without space between them. */
function isLineByItself(element: Element): boolean {
  if (!(element instanceof HTMLParagraphElement)) return false
  const { marginTop, marginBottom } = element.style
  if (!marginBottom) return element.hasAttribute('data-line')
  return Number.parseFloat(marginBottom) < NO_SPACE && !(Number.parseFloat(marginTop) > NO_SPACE)
}

/** Formatted text as a document's markdown; null where its plain form says as much. */
export function pastedMarkdown(clipboard: DataTransfer): string | null {
  const html = clipboard.getData('text/html')
  if (!html || isSourceText(html)) return null
  const { body } = new DOMParser().parseFromString(prepared(html), 'text/html')
  const markdown = htmlToMarkdown(body)
  const letters = (text: string) => text.replace(/\s/g, '')
  const written = letters(markdown.replace(/\\([!-/:-@[-`{-~])/g, '$1'))
  const plain = clipboard.getData('text/plain').replace(/\r\n?/g, '\n')
  if (written === '') return null
  const lines = withLineBreaks(markdown)
  if (written === letters(plain)) return lines === markdown ? null : withLineBreaks(plain)
  const copied = copiedHere(markdown)
  if (!copied) return lines
  const text = writtenText(copied)
  return letters(text) === letters(plain) ? null : text
}

const CODE_OR_LINE_BREAK =
  /^ *(`{3,})[\s\S]*?^ *\1$|(?<! ) *\n(?<=^(?! *[#|>]).*\S *\n)(?! *(?:[-+*#>|]|\d+[.)] |\n|$))/gm

/** In a document, lines right below each other would flow together. */
function withLineBreaks(markdown: string): string {
  return markdown.replace(CODE_OR_LINE_BREAK, (found) => (found.trim() ? found : '  \n'))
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
  readSymbols(html)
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

const EMPTY_LINE: Block = { markdown: '', isLine: true }

/** Paragraphs are apart already: only between lines, an empty one says something. */
function joinBlocks(all: readonly Block[]): string {
  const blocks = all.filter(
    ({ markdown }, index) => markdown || (all[index - 1]?.isLine && all[index + 1]?.isLine),
  )
  let markdown = ''
  for (const [index, block] of blocks.entries()) {
    if (index > 0) markdown += block.isLine && blocks[index - 1].isLine ? '\n' : '\n\n'
    markdown += block.markdown
  }
  return markdown
}

function readBlocks(parent: Element): Block[] {
  const isLine =
    parent.matches('body, div, li, li > p:has(+ :is(ul, ol))') || isLineByItself(parent)
  const blocks: Block[] = []
  let inline: InlineText = { signs: [], marks: [] }
  function endText() {
    const markdown = inlineMarkdown(inline)
    if (markdown) blocks.push({ markdown, isLine })
    // A last line break only ends its line.
    const text = inline.signs.join('').replace(/\n$/, '')
    const below = text.slice(text.trimEnd().length).split('\n').length - (markdown ? 1 : 0)
    if (inline.signs.length > 0) blocks.push(...new Array<Block>(below).fill(EMPTY_LINE))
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
  return blocks
}

function readBlock(element: Element): Block[] {
  const name = element.localName
  const block = (markdown: string) => [{ markdown, isLine: false }]
  if (name === 'hr') return block('---')
  if (name === 'pre') return block(isIndentedText(element) ? indented(element) : fence(element))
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

/** The editor counts a list through: with other numbers, it is text. */
function readList(list: Element): string {
  let number = numberIn(list, 'start') ?? numberIn(list.children[0], 'value') ?? 1
  let isCounted = true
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

function numberIn(element: Element | undefined, attribute: string): number | null {
  const number = Number.parseInt(element?.getAttribute(attribute) ?? '', 10)
  return Number.isNaN(number) ? null : number
}

function taskBox(entry: Element): string {
  const box = entry.querySelector(
    ':scope > [type=checkbox], :scope > :first-child > [type=checkbox]',
  )
  const ticked = box ? String(box.hasAttribute('checked')) : entry.getAttribute('aria-checked')
  if (!ticked) return ''
  return ticked === 'true' ? '[x] ' : '[ ] '
}

/** Mails lay out their whole text with tables, and a single column is just lines. */
function readTable(table: HTMLTableElement): Block[] {
  const rows = Array.from(table.rows, ({ cells }) => [...cells])
  const lines = codeLines(rows)
  if (lines) return [{ markdown: fenced(lines.join('\n'), ''), isLine: false }]
  const isLayout =
    rows.every((cells) => cells.length < 2) ||
    table.querySelector('table, pre') !== null ||
    (!isDrawn(table) && table.querySelector('ul, ol, p ~ p, div ~ div') !== null)
  if (isLayout) {
    return rows.flat().flatMap((cell) => {
      const blocks = readBlocks(cell)
      const texts = blocks.filter(({ markdown }) => markdown)
      return texts.length < 2 ? texts.map((text) => ({ ...text, isLine: true })) : blocks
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
      // "- 500 mg" would be less than nothing.
      for (const entry of cell.querySelectorAll('ul > li')) entry.prepend('• ')
      texts[index][column] = onOneLine(readBlocks(cell))
        .replaceAll('- • ', '• ')
        .replaceAll('|', '\\|')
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

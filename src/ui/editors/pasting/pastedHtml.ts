// Formatted text from pages and word processors, as the markdown that says the same. What
// markdown has no sign for becomes plain text.

import { changeParagraphs } from '../../../shared/markdown/changeParagraphs.ts'
import { escapeHtml } from '../../../shared/markdown/escapeHtml.ts'
import { fenceMarker } from '../../../shared/markdown/fences.ts'
import { NO_MARKUP } from '../../../shared/markdown/meantSlashes.ts'
import { renderedBlocks } from '../../../shared/markdown/verbatim.ts'
import { writtenText } from '../../../shared/markdown/writtenText.ts'
import { splitFrontMatter } from '../../markdown/frontMatter.ts'
import { type Copy, lastCopiedText } from '../../markdown/lastCopy.ts'
import { readControls } from './controls.ts'
import { withEquations } from './formulas.ts'
import { joinBlocks, readBlocks } from './pastedBlocks.ts'
import {
  addRoomOfPages,
  applyStyleSheets,
  joinLists,
  markNumbers,
  markWordLists,
  readMailTexts,
  readSymbols,
  removeIndents,
} from './wordProcessors.ts'

const FORMULA =
  /<math\b(?:(?!<\/math>)[\s\S])*?<annotation[^>]*>([^<]*)<\/annotation>[\s\S]*?<\/math>/g
const STYLE_SHEET = /<style[^>]*>([\s\S]*?)<\/style>/gi

/** With what the window's policy drops: the sources of formulas, and style sheets. */
export function parsed(html: string): HTMLElement {
  const formulas = withEquations(html).replace(FORMULA, '$1')
  const kept = formulas.replace(STYLE_SHEET, (_, sheet: string) => {
    const rules = sheet.replace(/<!--|-->/g, '')
    return `<span hidden data-style-sheet="${escapeHtml(rules)}"></span>`
  })
  const { body } = new DOMParser().parseFromString(kept, 'text/html')
  for (const formula of body.querySelectorAll<HTMLElement>('[data-mathml]')) {
    formula.innerHTML = formula.dataset.mathml!.replace(FORMULA, '$1') // drawn, it has no words
  }
  readMailTexts(body)
  return body
}

/** Whether it comes from a code editor, where the text itself may be markdown. */
export function isSourceText(html: string): boolean {
  if (!/<pre|white-space: ?pre(?!-)/i.test(html)) return false // to parse a long text takes a moment
  const { children } = parsed(html)
  const [first] = children
  return (
    children.length === 1 &&
    (first.localName === 'pre' || (first as HTMLElement).style.whiteSpace === 'pre')
  )
}

/** Formatted text as a document's markdown; null where its plain form says as much. */
export function pastedMarkdown(clipboard: DataTransfer): string | null {
  const html = clipboard.getData('text/html')
  const plain = clipboard.getData('text/plain').replace(/\r\n?/g, '\n')
  if (isSourceText(html)) return null
  const markdown = htmlToMarkdown(parsed(html))
  if (markdown === '') return null
  const copied = copiedHere(markdown)
  if (copied) return withLineEnds(copied.written)
  const letters = (text: string) => text.replace(/\s/g, '')
  const written = writtenText(markdown)
  const hasFormats = letters(written) !== letters(plain)
  const text = withLineEnds(hasFormats ? withoutSlashes(markdown, written) : written)
  return text === plain ? null : text
}

/** Browsers copy a whole heading's format with a single word of it: within a line, only the word counts. */
export function withoutHeading(markdown: string): string {
  return markdown.replace(/^#{1,6} (?=.*$)/, '')
}

/** In formulas and paths, documents show the block editor's backslashes, and so do other readers. */
function withoutSlashes(markdown: string, written: string): string {
  const parts = [...NO_MARKUP, /\w_\{/g].flatMap((kind) => written.match(kind) ?? [])
  return [...new Set(parts)].reduce((text, part) => {
    const signs = Array.from(part, (sign) => `\\\\?${sign.replace(/[^\w\s]/g, '\\$&')}`)
    return text.replace(new RegExp(signs.join(''), 'g'), () => part)
  }, markdown)
}

/** In a document, lines right below each other would run on, but for those of code, tables and front matter. */
function withLineEnds(markdown: string): string {
  // Right below a page's line, "Subject: …" is text.
  const { body } = splitFrontMatter(markdown.replace(/^---\n\n/, ''))
  const withEnds = changeParagraphs(body, (paragraph) => {
    if (!paragraph.includes('\n') || fenceMarker(paragraph.split('\n', 1)[0])) return paragraph
    const tables = renderedBlocks(paragraph).filter(({ table, end }) => table < end)
    return paragraph.replace(LINE_BREAK, (found, line: string, index: number) => {
      const isRow = tables.some(({ table, end }) => table <= index && index < end)
      return isRow ? found : `${line}  \n`
    })
  })
  return markdown.slice(0, markdown.length - body.length) + withEnds
}

/** Between lines with text, also in a quote. */
const LINE_BREAK = /^(?=.*[^\s>])(.*?) *\n(?=.*[^\s>])/gm

/** The text that was copied from a preview in this window, if that is what the HTML says. */
export function copiedHere(markdown: string): Copy | null {
  const copy = lastCopiedText()
  // Reading a long one again takes a moment, and a much shorter one can't be it.
  if (!copy || markdown.length * 5 < copy.text.length) return null
  const { body } = new DOMParser().parseFromString(copy.html, 'text/html')
  // On the clipboard, browsers complete the addresses: "https://a.example" ends with a slash.
  for (const link of body.querySelectorAll('a')) link.setAttribute('href', link.href)
  return htmlToMarkdown(body) === markdown ? copy : null
}

export function htmlToMarkdown(html: HTMLElement): string {
  // An editor's own text, as it stands there.
  if (html.querySelector('[data-pm-slice]')) html.style.whiteSpace = 'pre-wrap'
  readControls(html)
  readSymbols(html)
  markWordLists(html)
  removeIndents(html)
  applyStyleSheets(html)
  markNumbers(html)
  addRoomOfPages(html)
  joinLists(html)
  return joinBlocks(readBlocks(html)).trimEnd()
}

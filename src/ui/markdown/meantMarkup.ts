// What blocks, documents and chat replies take for markup alike: only what somebody meant as such. No
// other sign may vanish, and no number become another one.

import {
  Lexer,
  type MarkedOptions,
  type RendererObject,
  Tokenizer,
  type TokenizerObject,
} from 'marked'
import { escapeHtml } from '../../shared/markdown/escapeHtml.ts'
import { seal, unseal } from '../../shared/markdown/sealedText.ts'
import { emStrong } from './emphasis.ts'
import { tableEnd } from './tableBars.ts'

export const OPENABLE_LINK = /^(?:https?:|mailto:)/i

/** Below a sentence, in a sum or a letter, the dashes are a line. */
const UNDERLINED =
  /^ {0,3}(?![a-z]+:)(\S.*(?<![.,:;!€$£。，：；]|,\d\d)) *\n {0,3}(={2,}|-{3,}) *(?:\n+|$)/

export const meantMarkup: TokenizerObject = {
  emStrong,
  // Text right below a quote or table is no part of it, and neither is another table.
  blockquote(source) {
    const quote = /^(?: {0,3}>.*(?:\n|$))+/.exec(source)
    return quote ? Tokenizer.prototype.blockquote.call(this, quote[0]) : undefined
  },
  table(source) {
    return Tokenizer.prototype.table.call(this, source.slice(0, tableEnd(source)))
  },
  // A single one means "about".
  del: (source) => (source.startsWith('~~') ? false : undefined),
  lheading(source) {
    const [raw, text, line] = UNDERLINED.exec(source) ?? []
    if (!raw || /^(?:text|paragraph)$/.test(this.lexer.state.lastToken?.type ?? ''))
      return undefined
    const depth = line.startsWith('=') ? 1 : 2
    return { type: 'heading', raw, depth, text, tokens: this.lexer.inline(text) }
  },
}

/** A line that holds only a tag which is text ends the list above it, as HTML's tags do. */
const TAG_LINE = `${seal('<')}[^<>]*>[ \\t]*$`

const endOfList = new Map<number, RegExp>()

/** For a renderer with `meantMarkup`. */
export function createLexer(options: MarkedOptions): Lexer {
  const lexer = new Lexer(options)
  const { other, ...rules } = lexer.tokenizer.rules
  function htmlBeginRegex(indent: number) {
    const { source, flags } = other.htmlBeginRegex(indent)
    const found =
      endOfList.get(indent) ??
      new RegExp(`${source}|${source.slice(0, source.indexOf('}') + 1)}${TAG_LINE}`, flags)
    endOfList.set(indent, found)
    return found
  }
  lexer.tokenizer.rules = { ...rules, other: { ...other, htmlBeginRegex } }
  return lexer
}

const ENTRY = '(?:[-+*]|\\d{1,9}[.)]) +'

/**
 * Three underscores make a rule, but in a list, or with more of them, they are a line to write on. In
 * "12. 6.", only the day is an entry's number.
 */
const SIGNS = new RegExp(
  `(?<!\\\\)_{4,}|___(?= *$)(?<=^ *${ENTRY}___)|\\.(?= )(?<=^ *\\d{1,2}\\. \\d{1,2}\\.)`,
  'gm',
)

const QUOTE = new RegExp(`>(?<=^ *(?:${ENTRY})?>).*(?:\\n *>.*)*`, 'gm')
const QUOTE_SIGN = />(?<=^ *(?:[-+*]|\d{1,9}[.)])? *>)/gm
const MORE_THAN = /^[^>]*> ?(?:=|[-+−±~≈€$£¥.*]* ?\d)/
/** In several lines, each says of what. */
const MORE_THAN_AMOUNT = /^ *> ?(?:[€$£¥] ?\d|[-+−]?\d[\d.,]*(?: ?[€$£¥%°]|[^.!?:]{0,20}:))/

/** What was gained and lost, or a sum: as a list, it would lose its signs. */
const SIGNED_LINES = /\+(?<=^\+) .*(?:\n+[-+] .*)*|-(?<=^-) .*(?:\n+- .*)*\n+\+ .*(?:\n+[-+] .*)*/gm

const SIGN_AT_START = new RegExp(`^ {0,3}(?:${['>', '+', '-'].map(seal).join('|')})`)

/** Who has no other apostrophe writes "don`t". */
const APOSTROPHE_OR_CODE =
  /(?<=[a-zß-ÿ])`(?=[a-zß-ÿ])|(`+)(?!`)[^`]*(?:(?!\1(?!`))`+[^`]*)*\1(?!`)/gi

/** Seals signs that are text, whatever they look like. */
export function sealSigns(markdown: string): string {
  let text = markdown.replace(SIGNS, seal)
  const lines = text
    .replace(SIGNED_LINES, (lines) => lines.replace(/^[-+]/gm, seal))
    .replace(QUOTE, (quote) => (isMoreThan(quote) ? quote.replace(QUOTE_SIGN, seal) : quote))
  if (lines !== text) text = withBreaks(lines)
  if (!/`(?<=[a-zß-ÿ]`)[a-zß-ÿ]/i.test(text)) return text
  return text.replace(APOSTROPHE_OR_CODE, (found) => (found === '`' ? seal(found) : found))
}

function isMoreThan(quote: string): boolean {
  const lines = unseal(quote).split('\n')
  const isMeant = lines.length > 1 ? MORE_THAN_AMOUNT : MORE_THAN
  return lines.every((line) => isMeant.test(line))
}

/** Lines that begin with such a sign stay lines, where others run on. */
function withBreaks(text: string): string {
  const lines = text.split('\n')
  const isSigned = lines.map((line) => SIGN_AT_START.test(line))
  return lines
    .map((line, index) => (line && (isSigned[index] || isSigned[index + 1]) ? `${line}  ` : line))
    .join('\n')
}

/** What is merely indented, such as a verse, is no code to whoever copies it. */
export const indentedText: RendererObject['code'] = ({ codeBlockStyle, text }) =>
  codeBlockStyle === 'indented' && `<pre>${escapeHtml(text)}\n</pre>\n`

/** "[Customer](company)" is words where that leads nowhere, and "2020[1](…)" isn't 20201. */
export function linkThat(leadsNowhere: (address: string) => boolean): RendererObject['link'] {
  return function ({ raw, text, href, tokens }) {
    const place = /\]\([\s\S]*\)$/.exec(raw)?.[0]
    const isWords = place !== undefined && leadsNowhere(href)
    if (!isWords && !/^\d{1,3}$/.test(text)) return false
    const words = this.parser.parseInline(tokens)
    if (isWords) return `[${words}${escapeHtml(place.replace(/\\([!-/:-@[-`{-~])/g, '$1'))}`
    return `<a href="${escapeHtml(href)}">[${words}]</a>`
  }
}

/** Each entry has the number that is written, whatever the one above it has. */
export const writtenNumbers: RendererObject['list'] = function (list) {
  if (!list.ordered) return false
  let next = Number(list.start)
  const entries = list.items.map((item) => {
    const number = Number.parseInt(item.raw, 10)
    const isNext = number === next
    next = number + 1
    const entry = this.listitem(item)
    return isNext ? entry : entry.replace('<li>', `<li value="${number}">`)
  })
  const start = list.start === 1 ? '' : ` start="${list.start}"`
  return `<ol${start}>\n${entries.join('')}</ol>\n`
}

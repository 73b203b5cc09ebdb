// What blocks, documents and chat replies take for markup alike: only what somebody meant as such. No
// other sign may vanish, and no number become another one.

import {
  type RendererObject,
  type Token,
  Tokenizer,
  type TokenizerObject,
  type Tokens,
} from 'marked'
import { escapeHtml } from '../../shared/markdown/escapeHtml.ts'
import { isTagLine } from '../../shared/markdown/lineKinds.ts'
import { unseal } from '../../shared/markdown/sealedText.ts'
import { emStrong } from './emphasis.ts'

/** The first line that may end a text. */
const TEXT_END = /\n(?:(?<border>[ \t>]*\|?(?: *:?-+:? *\|))|[ \t]*(?:\n|$)| {0,3}[-+*_=>#`~\d])/

/** No text goes on behind it. */
const TO_NEXT_SIGN = /^(?:`+|~+|.)[^\\<![`*~_\n]*.?/s

/** Otherwise, the library would look through all of a long word for one, at each sign in it. */
export function mayBeAddress(source: string): boolean {
  return source.includes('@') || /^(?:https?:|ftp:|www\.)/i.test(source)
}

const MARKER = '(?:[-+*]|\\d{1,9}[.)]) +'

/**
 * Signs that are text, in multiline expressions. Three underscores make a rule, but behind a list's
 * marker, or with more of them, they are a line to write on. ">250" and "> 50 €" are no quotes.
 */
export const TEXT_SIGNS = [
  '_{4,}',
  `___(?= *$)(?<=^ *${MARKER}___)`,
  `>(?==|\\d| \\d[\\d.,]* ?[€$£%°])(?<=^ *(?:${MARKER})?>)`,
  `>(?= \\d)(?<=^ *${MARKER}>)`,
].join('|')

export const meantMarkup: TokenizerObject = {
  emStrong,
  // A single one means "about".
  del: (source) => (source.startsWith('~~') ? false : undefined),
  lheading(source) {
    // The library would look for a heading's underline below the next tables, too: at each text.
    const end = TEXT_END.exec(source)
    const text = end?.groups?.border ? source.slice(0, end.index) : source
    const heading = Tokenizer.prototype.lheading.call(this, text)
    const [, lines, dashes] = /^([\s\S]+)\n *(-+)\s*$/.exec(heading?.raw ?? '') ?? []
    if (!lines || (dashes.length > 2 && /^.*[^\s.,:;]\s*$/.test(lines))) return heading
    // "--" begins a signature, and "---" also stands below sentences, sums and front matter.
    this.lexer.inlineQueue.pop() // what the heading would have held
    if (dashes.length < 3) return undefined
    const tokens = this.lexer.inline(lines)
    return { type: 'paragraph', raw: `${lines}\n`, text: lines, tokens } as Token as Tokens.Heading
  },
  inlineText(source) {
    const text = source.includes('@') ? source : TO_NEXT_SIGN.exec(source)![0]
    return Tokenizer.prototype.inlineText.call(this, text)
  },
  url: (source) => (mayBeAddress(source) ? false : undefined),
  list(source) {
    const marker = /^ {0,3}(?:[-+*]|\d{1,9}[.)])(?!\S) */.exec(source)?.[0]
    if (!marker) return undefined
    return Tokenizer.prototype.list.call(this, beforeTagLine(source, marker.length))
  },
}

/** What is merely indented, such as a verse, is no code to whoever copies it. */
export const indentedText: RendererObject['code'] = ({ codeBlockStyle, text }) =>
  codeBlockStyle === 'indented' && `<pre>${escapeHtml(text)}\n</pre>\n`

/** "[CUSTOMER](company)" leads nowhere: both are words. */
export const link: RendererObject['link'] = ({ raw, text, href }) =>
  raw.endsWith(')') && /^[^\p{Ll}]+$/u.test(text) && /^[\p{Ll}-]+$/u.test(href) && escapeHtml(raw)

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

/** A line that holds only a tag ends the list or quote above it, unless it's indented into it. */
function beforeTagLine(source: string, width: number): string {
  let isBelowBlank = false
  for (let start = source.indexOf('\n') + 1; start > 0; start = source.indexOf('\n', start) + 1) {
    const end = source.indexOf('\n', start)
    const line = source.slice(start, end < 0 ? undefined : end)
    const indent = line.search(/\S/)
    if (indent >= 0 && indent < width && isTagLine(unseal(line))) return source.slice(0, start)
    // No list or quote goes on behind this.
    if (isBelowBlank && /^(?!(?:[-+*]|\d{1,9}[.)])(?!\S))\S/.test(line)) return source
    isBelowBlank = indent < 0
  }
  return source
}

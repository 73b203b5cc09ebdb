// What blocks, documents and chat replies take for markup alike: only what somebody meant as such. No
// other sign may vanish, and no number become another one.

import {
  Lexer,
  type MarkedOptions,
  type RendererObject,
  Tokenizer,
  type TokenizerObject,
  type Tokens,
} from 'marked'
import { escapeHtml } from '../../shared/markdown/escapeHtml.ts'
import { seal } from '../../shared/markdown/sealedText.ts'
import { emphasisFinder } from './emphasis.ts'
import { tableEnd } from './tableBars.ts'

export const OPENABLE_LINK = /^(?:https?:|mailto:)/i

/** Below a sentence, an amount, a line to sign on, or the only one of front matter, the dashes are a line. */
const UNDERLINED = new RegExp(
  `^ {0,3}(?![a-z]+:)(\\S.*(?<![.,:;!€$£。，：；]|,\\d\\d|${seal('_')})) *\\n {0,3}(={2,}|-{3,}) *(?:\\n+|$)`,
)

/** In indented lines, the block editor has stored these as they are: read as text, they could vanish. */
const MAY_FORMAT = /[\\*_`]|&#?\w+;|~~|<\S|\]\(/
const WORDS_BELOW = /^[ \t]*\n {0,3}(?!\d{1,9}[.)] )["'“„«(¿¡]*[\p{L}\p{N}]/u

export const meantMarkup: TokenizerObject = {
  emStrong: emphasisFinder(),
  // Where lines are kept, an indented one right above words is no code, but has their chords or years.
  code(source) {
    const code = Tokenizer.prototype.code.call(this, source)
    if (!code || !this.options.breaks) return code
    const lines = code.raw.trimEnd()
    if (!WORDS_BELOW.test(source.slice(lines.length))) return code
    const start = /(?:.*\n[ \t]*\n)?/s.exec(lines)![0].length
    if (MAY_FORMAT.test(lines.slice(start))) return code
    return start > 0 ? Tokenizer.prototype.code.call(this, source.slice(0, start)) : undefined
  },
  // Text right below a table is no part of it, and neither is another table.
  table(source) {
    return Tokenizer.prototype.table.call(this, source.slice(0, tableEnd(source)))
  },
  // A single one means "about".
  del: (source) => (source.startsWith('~~') ? false : undefined),
  lheading(source) {
    if (!/^ {0,3}[=-]/.test(source.slice(source.indexOf('\n') + 1))) return undefined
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

/**
 * For a renderer with `meantMarkup`. Where line breaks count, so do the spaces before a line: JSON has its
 * shape by them, and a song its chords.
 */
export function createLexer(options: MarkedOptions): Lexer {
  const lexer = new Lexer(options)
  const { other, block, inline } = lexer.tokenizer.rules
  function htmlBeginRegex(indent: number) {
    const { source, flags } = other.htmlBeginRegex(indent)
    const found =
      endOfList.get(indent) ??
      new RegExp(`${source}|${source.slice(0, source.indexOf('}') + 1)}${TAG_LINE}`, flags)
    endOfList.set(indent, found)
    return found
  }
  lexer.tokenizer.rules = options.breaks
    ? {
        block,
        inline: { ...inline, br: /^(?: *|\\)\n(?!\s*$)/ },
        other: { ...other, htmlBeginRegex, leadingSpaceTabGlobal: /(?!)/g },
      }
    : { block, inline, other: { ...other, htmlBeginRegex } }
  return lexer
}

/** What is merely indented, such as a verse, is no code to whoever copies it. */
export const indentedText: RendererObject['code'] = ({ codeBlockStyle, text }) =>
  codeBlockStyle === 'indented' && `<pre>${escapeHtml(text)}\n</pre>\n`

/** Without words, "#" is a break between two scenes. */
export const sceneBreak = ({ raw, text }: Tokens.Heading) => !text && `<p>${raw.trim()}</p>\n`

/** "[Customer](company)" is words where that leads nowhere, and "2020[1](…)" isn't 20201. */
export function linkThat(leadsNowhere: (address: string) => boolean): RendererObject['link'] {
  return function ({ raw, text, href, tokens }) {
    const place = raw.slice(raw.lastIndexOf(']('))
    const isWords = place.startsWith('](') && place.endsWith(')') && leadsNowhere(href)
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

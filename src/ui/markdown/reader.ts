// How texts are read that are shown: GitHub's Markdown, by the parser that the editor and the copy go by, too.

import MarkdownIt, { type MarkdownIt as Parser, type StateCore, type Token } from 'markdown-it'
import { allowEastAsianEmphasis } from '../../shared/markdown/eastAsianEmphasis.ts'
import { escapeHtml } from '../../shared/markdown/escapeHtml.ts'
import { LINKED } from '../../shared/markdown/literals.ts'
import { taskBox } from '../../shared/markdown/writtenText.ts'
import { leadsNowhere, readMeantBlocks } from './meantBlocks.ts'

export const OPENABLE_LINK = /^(?:https?:|mailto:)/i

interface Reading {
  /** Documents and replies have tags; in blocks, they are text. */
  html: boolean
  /** Each line break is one, and the spaces before a line count. */
  breaks: boolean
}

export function createReader(options: Reading): Parser {
  // Below a limit, the parser would drop what is written (`unlessTooDeep.ts`).
  const parser = new MarkdownIt({ ...options, maxNesting: Number.POSITIVE_INFINITY })
  // The sanitiser tells which addresses can be opened.
  parser.validateLink = () => true
  parser.normalizeLink = parser.normalizeLinkText = (address) => address
  allowEastAsianEmphasis(parser)
  readMeantBlocks(parser)
  if (options.breaks) keepLines(parser)
  const { ruler } = parser.core
  ruler.after('block', 'entries', readEntries)
  ruler.push('addresses', linkAddresses)
  ruler.push('links', readLinks)
  setLook(parser)
  return parser
}

/** JSON has its shape by them, and a song its chords. */
function keepLines({ block, inline }: Parser) {
  const readParagraph = block.ruler.getRules('').at(-1)!
  block.ruler.at('paragraph', (state, line, end, silent) => {
    readParagraph(state, line, end, silent)
    const text = Array.from({ length: state.line - line }, (_, index) => {
      // Below a list, a line may be indented by less than its entry's text, and go on with it.
      const isLess = state.sCount[line + index] < state.blkIndent
      return state.getLines(line + index, line + index + 1, isLess ? 0 : state.blkIndent, false)
    }).join('\n')
    state.tokens.at(-2)!.content = state.level > 0 ? text.replace(/^[ \t]+/, '') : text
    return true
  })
  inline.ruler.at('newline', (state, silent) => {
    const [sign] = /^\\?\n/.exec(state.src.slice(state.pos, state.pos + 2)) ?? []
    if (!sign) return false
    // Behind "<br>", it is that break, not another one.
    const isSecond = state.pending === '' && /^<br/i.test(state.tokens.at(-1)?.content ?? '')
    if (!silent && !isSecond) {
      state.pending = state.pending.replace(/(?<! ) +$/, '')
      state.push('softbreak', 'br', 0)
    }
    state.pos += sign.length
    return true
  })
}

/** Each entry of a list has the number that is written, but in "1. 1. 1.". Tasks have boxes. */
function readEntries({ tokens }: StateCore) {
  const lists: { next: number; isCounted: boolean }[] = []
  for (const [index, token] of tokens.entries()) {
    if (token.type === 'ordered_list_open') {
      lists.push({ next: Number(token.attrGet('start') ?? 1), isCounted: true })
    } else if (token.type === 'ordered_list_close') {
      lists.pop()
    } else if (token.type === 'list_item_open') {
      const list = lists.at(-1)
      if (token.info && list) {
        const number = Number(token.info)
        list.isCounted &&= number === 1
        if (number !== list.next && !list.isCounted) token.attrSet('value', number)
        list.next = (list.isCounted ? list.next : number) + 1
      }
      const text = tokens[index + 2]
      if (text.type === 'inline')
        text.content = text.content.replace(TASK, (_, sign) => taskBox(sign !== ' '))
    }
  }
}

const TASK = /^\[([ x])\] +(?=\S)/i

/** It splits a text into words and, at each second place, an address. */
const ADDRESSES = new RegExp(`(${LINKED})`, 'gi')

function linkAddresses({ tokens, Token }: StateCore) {
  for (const block of tokens) {
    if (!block.children || !/:\/\/|www\.|@/i.test(block.content)) continue
    let isInLink = false
    block.children = block.children.flatMap((token) => {
      const { type, nesting, content } = token
      if (type.startsWith('link_')) isInLink = nesting > 0
      if (type === 'html_inline' && /^<\/?a\b/i.test(content)) isInLink = content[1] !== '/'
      if (type !== 'text' || isInLink) return token
      return content.split(ADDRESSES).flatMap((part, index) => {
        const text = new Token('text', '', 0)
        text.content = part
        if (index % 2 === 0) return text
        const link = new Token('link_open', 'a', 1)
        const start = /^www\./i.test(part) ? 'http://' : part.includes(':') ? '' : 'mailto:'
        link.attrs = [['href', start + part]]
        link.info = 'auto'
        return [link, text, new Token('link_close', 'a', -1)]
      })
    })
  }
}

/**
 * In a prompt, an AI needs addresses that nobody can open, as in "cite as [Title](URL)": they are words, as
 * "items[0](event)" and "[Book]({{link}})" are anywhere. And "2020[1]" isn't 20201.
 */
function readLinks({ md, tokens }: StateCore) {
  for (const { children } of tokens) {
    let start = -1
    for (const [index, token] of children?.entries() ?? []) {
      if (token.type === 'link_open') start = index
      if (token.type !== 'link_close' || start < 0) continue
      const link = children![start]
      const text = children![start + 1]
      const address = String(link.attrGet('href'))
      const isBehindWord = /[\p{L}\p{N}\]]$/u.test(children![start - 1]?.content ?? '')
      const isWords = md.options.html
        ? (isBehindWord || address.startsWith('{{')) && leadsNowhere(address)
        : !OPENABLE_LINK.test(address)
      if (!link.info && !link.meta && isWords) {
        Object.assign(link, { type: 'text', content: '[' })
        Object.assign(token, { type: 'text', content: `](${address})` })
      } else if ((isBehindWord || link.meta) && /^\^?\d{1,3}$/.test(text.content)) {
        text.content = `[${text.content}]`
      }
      link.attrSet('href', encodeURI(address.toWellFormed()).replaceAll('%25', '%'))
    }
  }
}

function setLook({ renderer, options }: Parser) {
  const isLine = (token?: Token) =>
    token?.type === 'text' && /^(?:[-+] |>(?!=)|#+$|\[[^\]]+\]: )/.test(token.content)
  Object.assign(renderer.rules, {
    hardbreak: () => '<br>',
    // What begins with such a sign stays a line, also where others run on.
    softbreak: (tokens: Token[], index: number) =>
      options.breaks || isLine(tokens[index + 1]) ? '<br>' : '\n',
    fence: (tokens: Token[], index: number) =>
      `<pre><code>${escapeHtml(tokens[index].content.replace(/\n?$/, '\n'))}</code></pre>\n`,
    s_open: () => '<del>',
    s_close: () => '</del>',
    // What is merely indented, such as a verse, is no code to whoever copies it.
    code_block: (tokens: Token[], index: number) =>
      `<pre>${escapeHtml(tokens[index].content)}</pre>\n`,
  })
  renderer.renderToken = (tokens, index) => {
    const { hidden, nesting, tag, block } = tokens[index]
    if (hidden) return ''
    const attributes = renderer
      .renderAttrs(tokens[index])
      .replace(/style="text-align:(\w+)"/, 'align="$1"')
    const endsLine = block && tag !== 'tbody' && (nesting < 1 || HOLDS_BLOCKS.test(tag))
    return `<${nesting < 0 ? '/' : ''}${tag}${attributes}>${endsLine ? '\n' : ''}`
  }
}

const HOLDS_BLOCKS = /^(?:[ou]l|blockquote|table|thead|tr)$/

// How block and prompt text is rendered: GitHub's markdown with line breaks kept, but no
// HTML. Tags are text, in prompts they mark parts; only the preview's own slots pass.

import { Lexer, Marked, type Token, Tokenizer, type Tokens } from 'marked'
import { textGrammar } from '../editors/textGrammar.ts'
import { isTagLine } from './lineKinds.ts'
import { splitTextSections } from './textSections.ts'
import { unlessTooDeep } from './unlessTooDeep.ts'

export const RUNTIME_SLOT_CLASS = 'runtime-slot'
const RUNTIME_SLOT_MARKUP = /^(?:<span class="runtime-slot">|<\/span>)$/
const SLOT_IN_CODE = /&lt;span class=&quot;runtime-slot&quot;&gt;(.*?)&lt;\/span&gt;/g

const blockMarked = new Marked({
  gfm: true,
  breaks: true,
  tokenizer: {
    html: () => undefined,
    def: () => undefined,
    list(source) {
      const marker = /^ {0,3}(?:[-+*]|\d{1,9}[.)]) */.exec(source)?.[0]
      if (!marker) return undefined
      return Tokenizer.prototype.list.call(this, beforeTagLine(source, marker.length))
    },
    blockquote(source) {
      if (!/^ {0,3}>/.test(source)) return undefined
      return Tokenizer.prototype.blockquote.call(this, beforeTagLine(source, 4))
    },
  },
  renderer: {
    html: ({ text }) => (RUNTIME_SLOT_MARKUP.test(text) ? text : escapeText(text)),
    image: ({ tokens }) => escapeText(inlineToText(tokens)),
    checkbox: ({ checked }) => taskBox(checked),
  },
})

function readBlocks(markdown: string): Token[] {
  const lexer = new Lexer(blockMarked.defaults)
  const { other, block, inline } = lexer.tokenizer.rules
  // Otherwise a paragraph loses the spaces before its lines, and JSON its shape.
  lexer.tokenizer.rules = {
    block,
    other: { ...other, leadingSpaceTabGlobal: /(?!)/g },
    inline: { ...inline, br: /^(?: *|\\)\n(?!\s*$)/ },
  }
  return lexer.lex(hideTags(markdown))
}

/** The HTML of one section, not yet sanitised. */
export function blockHtml(markdown: string): string {
  return unlessTooDeep(
    () =>
      showTags(blockMarked.parser(readBlocks(markdown)), escapeText).replace(
        SLOT_IN_CODE,
        '<span class="runtime-slot">$1</span>',
      ),
    `<p>${escapeText(markdown).replaceAll('\n', '<br>')}</p>`,
  )
}

export function escapeText(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}

/** What a copy puts on the clipboard as plain text: bold and italic lose their signs, all else keeps them. */
export function markdownToPlainText(markdown: string): string {
  return splitTextSections(markdown, true)
    .map(
      ({ text, blankLines }, index) =>
        (index > 0 ? '\n'.repeat(blankLines + 1) : '') + sectionToPlainText(text),
    )
    .join('')
}

function sectionToPlainText(markdown: string): string {
  const text = unlessTooDeep(() => blocksToText(readBlocks(markdown), 0), markdown)
  return showTags(text, (sign) => sign)
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

function blocksToText(tokens: readonly Token[], listLevel: number): string {
  return tokens.map((token) => blockToText(token, listLevel)).join('')
}

function blockToText(token: Token, listLevel: number): string {
  switch (token.type) {
    case 'space':
      return ''
    case 'paragraph':
      return asBlock(inlineToText(token.tokens ?? []).trimEnd())
    case 'heading':
      return asBlock(token.raw.trim())
    case 'list':
      return listToText(token as Tokens.List, listLevel)
    case 'code':
    case 'blockquote':
    case 'table':
    case 'hr':
      return asBlock(token.raw.replace(/^\n+/, '').trimEnd())
    default: // the text and task box of a list's entry
      return inlineToText([token])
  }
}

function asBlock(text: string): string {
  return text && `${text}\n\n`
}

/** Entries are numbered from 1, whatever number the list began with. */
function listToText({ ordered, items }: Tokens.List, level: number): string {
  const entries = items.map((item, index) => {
    let text = ''
    for (const token of item.tokens) {
      const isBlock = !['text', 'checkbox', 'space'].includes(token.type)
      if (isBlock && text !== '' && !text.endsWith('\n')) text += '\n'
      text += blockToText(token, level + 1)
    }
    return `${'  '.repeat(level)}${ordered ? `${index + 1}.` : '-'} ${text.trim()}`
  })
  return `${entries.join('\n')}\n\n`
}

function inlineToText(tokens: readonly Token[]): string {
  return tokens.map(inlineTokenToText).join('')
}

function inlineTokenToText(token: Token): string {
  switch (token.type) {
    case 'br':
      return '\n'
    case 'checkbox':
      return taskBox(token.checked)
    case 'escape':
      return token.text
    case 'html':
      return RUNTIME_SLOT_MARKUP.test(token.text) ? '' : token.text
    case 'codespan':
    case 'del':
    case 'image':
    case 'link':
      return token.raw
    default: {
      const { tokens, text } = token as Tokens.Text
      return tokens ? inlineToText(tokens) : readReferences(text)
    }
  }
}

function taskBox(isTicked: boolean): string {
  return isTicked ? '☑ ' : '☐ '
}

function readReferences(text: string): string {
  return text.replace(/&#?\w+;/g, (reference) => textGrammar.utils.unescapeAll(reference))
}

/** A line that holds only a tag ends the list or quote above it, unless it's indented into it. */
function beforeTagLine(source: string, width: number): string {
  const lines = source.split('\n')
  const end = lines.findIndex(
    (line, index) =>
      index > 0 && line.search(/\S/) < width && isTagLine(showTags(line, (sign) => sign)),
  )
  return end < 0 ? source : `${lines.slice(0, end).join('\n')}\n`
}

// The renderer knows HTML by its signs. In tags they are swapped for characters that no text
// holds and that mean nothing to it, until the text is rendered.
const HIDDEN_SIGNS = '<*_~[]!\\&:@'
const FIRST_HIDDEN = 0xfdd3
const TAG =
  /<(?!span class="runtime-slot">|\/span>|[a-z][a-z0-9+.-]+:[^\s<>]*>|[^\s<>]+@[^\s<>]+>)(?:\/?[a-z][\w:.-]*(?:[ \t]+[\w:@.-]+(?:[ \t]*=[ \t]*(?:"[^"`\n]*"|'[^'`\n]*'|[^\s"'=<>`]+))?)*[ \t]*\/?>|(?=[a-z/!?]))/gi

function hideTags(markdown: string): string {
  return markdown.replace(TAG, (tag) =>
    tag.replace(/[<*_~[\]!\\&:@]/g, (sign) =>
      String.fromCharCode(FIRST_HIDDEN + HIDDEN_SIGNS.indexOf(sign)),
    ),
  )
}

function showTags(text: string, write: (sign: string) => string): string {
  return text.replace(/[\uFDD3-\uFDDD]/g, (hidden) =>
    write(HIDDEN_SIGNS[hidden.charCodeAt(0) - FIRST_HIDDEN]),
  )
}

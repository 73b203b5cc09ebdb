// The plain text of a copy, which is what an AI gets to read: bold and italic lose their signs,
// all else keeps them.

import MarkdownIt from 'markdown-it'
import type { Token, Tokens } from 'marked'
import { unseal } from '../../shared/markdown/sealedText.ts'
import { readBlocks } from './blockTokens.ts'
import { splitTextSections } from './textSections.ts'
import { unlessTooDeep } from './unlessTooDeep.ts'

const { unescapeAll } = new MarkdownIt('zero').utils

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
  return unseal(text.replace(/^\n+/, '').trimEnd())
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
    case 'list':
      return listToText(token as Tokens.List, listLevel)
    case 'heading':
    case 'blockquote':
    case 'table':
      return asBlock(asTyped(token.raw).trimEnd())
    case 'code':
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
    // In the lines of a comparison, plus and minus say the opposite.
    const bullet = /^ *\+/.test(item.raw) ? '+' : '-'
    return `${'  '.repeat(level)}${ordered ? `${index + 1}.` : bullet} ${text.trim()}`
  })
  return `${entries.join('\n')}\n\n`
}

export function inlineToText(tokens: readonly Token[]): string {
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
    case 'codespan':
    case 'html':
      return token.raw
    case 'del':
    case 'image':
    case 'link':
      return asTyped(token.raw)
    default: {
      const { tokens, raw } = token as Tokens.Text
      return tokens
        ? inlineToText(tokens)
        : raw.replace(/&#?\w+;/g, (reference) => unescapeAll(reference))
    }
  }
}

export function taskBox(isTicked: boolean): string {
  return isTicked ? '☑ ' : '☐ '
}

/** An escaped sign, or an escaped list marker where a line begins; and code, which has none. */
const TYPED_SIGNS =
  /\\([\\*_&`])|(?<=(?:^|\n) {0,3}\d{0,9})\\([-+.)])|(?<!(?<!\\)`)(`+)(?!`)[\s\S]*?(?<!`)\3(?!`)|(?=~)(?<=(?:^|\n)[> ]*)(~~~+)[\s\S]*?\n[> ]*\4/g

/**
 * The source of a part that keeps its signs, without the backslashes that the block editor
 * puts before a typed sign. All others are the person's own.
 */
function asTyped(source: string): string {
  return source.replace(TYPED_SIGNS, (found, sign, marker) => sign ?? marker ?? found)
}

// Where bold and italic text begins and ends, as the editor and the copy find it.

import MarkdownIt, { type MarkdownIt as Parser } from 'markdown-it'
import { allowEastAsianEmphasis } from './eastAsianEmphasis.ts'

export type Emphasis = { type: 'em' | 'strong'; width: number; end: number }

/** `changes` are rules for the signs that begin and end it. */
export function emphasisParser(...changes: ((parser: Parser) => void)[]): Parser {
  const parser = new MarkdownIt('zero').enable('emphasis')
  for (const change of [allowEastAsianEmphasis, ...changes]) change(parser)
  return parser
}

/** By where it begins. */
export function findEmphasis(parser: Parser, text: string): Map<number, Emphasis> {
  const all = new Map<number, Emphasis>()
  const open: number[] = []
  let position = 0
  for (const { type, content, markup, nesting } of parser.parseInline(text, {})[0].children!) {
    if (nesting > 0) open.push(position)
    position += nesting === 0 ? content.length : markup.length
    if (nesting < 0) {
      const kind = type === 'em_close' ? 'em' : 'strong'
      all.set(open.pop()!, { type: kind, width: markup.length, end: position })
    }
  }
  return all
}

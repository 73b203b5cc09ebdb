// Bold and italic text, found as the editor and the copy find it. The renderer's own way misses
// some that stands in other such text right beside letters, as words in Chinese do.

import type { MarkdownIt as Parser } from 'markdown-it'
import type { TokenizerObject, Tokens } from 'marked'
import { type Emphasis, emphasisParser, findEmphasis } from '../../shared/markdown/findEmphasis.ts'
import { seal } from '../../shared/markdown/sealedText.ts'

/** Sealed, they read like letters, and right before one no bold text ends with punctuation. */
const TAG_OR_LINE_BREAK = new RegExp(`(?<=\\*)${seal('<')}|${seal('\n')}`, 'g')

/** `changes` are rules for the signs that begin and end it. */
export function emphasisFinder(...changes: ((parser: Parser) => void)[]) {
  const parser = emphasisParser(...changes)
  /** By the lexer's text, in which all that can't end them is masked, and by where they begin. */
  const found = new WeakMap<object, Map<string, Map<number, Emphasis>>>()

  const emStrong: TokenizerObject['emStrong'] = function (source, masked) {
    if (!/^[*_]/.test(source)) return undefined
    const known = found.get(this.lexer) ?? new Map<string, Map<number, Emphasis>>()
    found.set(this.lexer, known)
    const all = known.get(masked) ?? findEmphasis(parser, masked.replace(TAG_OR_LINE_BREAK, '<<<<'))
    known.set(masked, all)

    const start = masked.length - source.length
    const emphasis = all.get(start)
    if (!emphasis) return undefined
    const { type, width, end } = emphasis
    const raw = source.slice(0, end - start)
    const text = raw.slice(width, -width)
    return { type, raw, text, tokens: this.lexer.inlineTokens(text) } as Tokens.Em | Tokens.Strong
  }
  return emStrong
}

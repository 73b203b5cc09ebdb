// Tags and addresses: every sign in them is a part of them, whatever markdown makes of it
// elsewhere. The block editor and the renderer of block text find them by these same rules.

import { VARIABLE_TOKEN_RE } from '../text/variables.ts'
import { SEALED, seal } from './sealedText.ts'

const NO_BRACKETED_ADDRESS = '(?![a-z][a-z\\d+.-]+:[^\\s<>]*>|[^\\s<>]+@[^\\s<>]+>)'
const ATTRIBUTE = `[ \\t]+[\\w:@.-]+(?:[ \\t]*=[ \\t]*(?:"[^"\`\\n]*"|'[^'\`\\n]*'|[^\\s"'=<>\`]+))?`
const COMMENT = '<!--(?:(?!<!--)[^`\\n])*?-->'
const TAG = `${COMMENT}|<${NO_BRACKETED_ADDRESS}/?[a-z][\\w:.-]*(?:${ATTRIBUTE})*[ \\t]*/?>`

/** Stands for a sign that means nothing where it is, and ends an address as that would. */
export const NO_SIGN = '\uFDD1'

// Without the signs at its end, which belong to the sentence around it.
const IN_ADDRESS = `[^\\s<>()\`\\\\*"|${NO_SIGN}]`
const IN_BRACKETS = `\\(${IN_ADDRESS}*\\)`
const AT_ADDRESS_END = `[^\\s<>()\`\\\\*"|?!.,:;_'~${NO_SIGN}]`
const ADDRESS_END = `(?:${AT_ADDRESS_END}|${IN_BRACKETS})`
const ADDRESS = `(?<![a-z\\d+.-])[a-z][a-z\\d+.-]*://(?:${IN_ADDRESS}|${IN_BRACKETS})*${ADDRESS_END}`
const MAIL = '(?<![\\w.+-])(?:mailto:)?[\\w.+-]+@(?:[a-z\\d-]+\\.)+[a-z\\d-]*[a-z\\d]'

// In "https://a.b/*/edit" and "www.a.b/?q=*&n=5", nobody means a star as a format.
const STAR = '\\*(?=[\\w/&=:])'
const PAGE = `(?<![a-z\\d+./-])(?:(?:https?|ftp)://|www\\.)(?:${IN_ADDRESS}|${IN_BRACKETS}|${STAR})*${ADDRESS_END}`

/** The addresses that a shown text has links for. */
export const LINKED = `${PAGE}|${MAIL}`

const LITERAL = `${TAG}|${ADDRESS}`
// An escaped sign begins no tag.
const LITERAL_OR_ESCAPE = `\\\\[!-/:-@[-\`{-~]|${LITERAL}`

/** Where they stand, in markdown or, with no escapes, in text. */
export function literalSpans(text: string, hasEscapes: boolean) {
  if (!/<|:\/\//.test(text)) return []
  const literals = spansOf(hasEscapes ? LITERAL_OR_ESCAPE : LITERAL, text)
  return literals.filter(({ start }) => !hasEscapes || text[start] !== '\\')
}

/** Where addresses stand that a shown text has links for. */
export function linkedSpans(text: string) {
  return /:\/\/|www\.|@/i.test(text) ? spansOf(LINKED, text) : []
}

function spansOf(pattern: string, text: string) {
  return Array.from(text.matchAll(new RegExp(pattern, 'gi')), ({ index, 0: found }) => ({
    start: index,
    end: index + found.length,
  }))
}

/** Seals the signs in them that would be formats. */
export function sealAddresses(markdown: string): string {
  return markdown.replace(new RegExp(`${PAGE}|${ADDRESS}`, 'gi'), (address) =>
    address.replace(/[*_~&]/g, seal),
  )
}

/** The same for tags, and for the variables that nobody has filled in. */
export function sealLiterals(markdown: string): string {
  const literals = new RegExp(LITERAL_OR_ESCAPE, 'gi')
  // In "{{a {{b}}}}", only "{{b}}" is one: sealed, it makes no variable of the rest.
  const sealed = markdown.replace(VARIABLE_TOKEN_RE, (token) =>
    token.search(SEALED) < 0 ? seal(token) : token,
  )
  return sealed.replace(literals, (found) => {
    if (found.startsWith('\\')) return found
    return found.replace(found.startsWith('<') ? /[*_~[\]!\\&:@]/g : /[*_~&]/g, seal)
  })
}

import { BLOCK_BREAK_MARK } from '../text/blocks.ts'
import { sealedToMarkdown } from './pastedText.ts'
import { seal, unseal } from './sealedText.ts'
import { withWholeFences } from './textSections.ts'
import { isInside, tokenSpans } from './verbatim.ts'

const INDENTED_START = /^(?:(?: {4}| {0,3}\t)[^\n]*(?:\n|$))+/
/** With more text below, it would be a line break, and a path would lose its last sign. */
const LAST_BACKSLASH = /(?<=(?<!\\)(?:\\\\)*)\\(?=\n+$)/

/**
 * Blocks with break marks between them, as one text that says the same. Indented lines are code where
 * a block begins with them, but not below other text: there, their signs need backslashes.
 */
export function asOneText(composed: string): string {
  const [first, ...others] = withWholeFences(composed)
    .split(BLOCK_BREAK_MARK)
    .map((text) => text.replace(LAST_BACKSLASH, seal))
  const below = others.map((text) => text.replace(INDENTED_START, sealSigns))
  const text = [first, ...below].join('')
  return unseal(text) === text ? text : sealedToMarkdown(text)
}

function sealSigns(code: string): string {
  const tokens = tokenSpans(code)
  return code.replace(/[\\&*_]/g, (sign, index: number) =>
    isInside(tokens, index) ? sign : seal(sign),
  )
}

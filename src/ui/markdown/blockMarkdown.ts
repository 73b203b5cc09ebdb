// How block and prompt text is shown: line breaks are kept, and tags are text, since they mark parts in prompts.

import { escapeHtml } from '../../shared/markdown/escapeHtml.ts'
import { sealLiterals } from '../../shared/markdown/literals.ts'
import { seal, unsealHtml } from '../../shared/markdown/sealedText.ts'
import { blocksOf, joinParts } from './joinParts.ts'
import { createReader } from './reader.ts'
import { unlessTooDeep } from './unlessTooDeep.ts'

/** "### ROLE ###" stands over a block in a prompt. */
const BLOCK_HEADER = /^(#+) .* \1\s*$/

const reader = createReader({ html: false, breaks: true }).disable('reference')
reader.core.ruler.after('block', 'headers', ({ src, tokens }) => {
  const lines = src.split('\n')
  for (const token of tokens) {
    const isHeader = token.type === 'heading_open' && BLOCK_HEADER.test(lines[token.map![0]])
    if (isHeader) token.attrSet('class', 'block-header')
  }
})
reader.renderer.rules.image = (tokens, index, options, env) =>
  escapeHtml(reader.renderer.renderInlineAsText(tokens[index].children!, options, env))

/** The HTML of block or prompt text, not yet sanitised. */
export function blockHtml(markdown: string): string {
  return unsealHtml(
    unlessTooDeep(
      () => reader.render(sealed(markdown)),
      `<p>${escapeHtml(markdown).replaceAll('\n', '<br>')}</p>`,
    ),
  )
}

/** Cuts a text into parts that, rendered one by one, give the same as the whole. */
export function blockParts(markdown: string): string[] {
  return unlessTooDeep(() => joinParts(blocksOf(reader, sealed(markdown)), () => false), [markdown])
}

/** As in "____.____.________", where somebody writes a date, and "<name>_<date>_<place>.pdf". */
const PLAIN_UNDERSCORES = /(?<=[^\s_])_{4,}|_{4,}(?=[^\s_])|(?<=>)_+(?=<)/g

/** Seals what markdown mustn't touch. */
function sealed(markdown: string): string {
  return sealLiterals(markdown.replace(/\r\n?/g, '\n')).replace(PLAIN_UNDERSCORES, seal)
}

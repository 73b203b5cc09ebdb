import { Marked } from 'marked'
import { escapeHtml } from '../../shared/markdown/escapeHtml.ts'
import { unsealHtml } from '../../shared/markdown/sealedText.ts'
import { readBlocks } from './blockTokens.ts'
import { inlineToText, taskBox } from './plainText.ts'
import { unlessTooDeep } from './unlessTooDeep.ts'

const blockMarked = new Marked({
  renderer: {
    html: ({ text }) => escapeHtml(text),
    image: ({ tokens }) => escapeHtml(inlineToText(tokens)),
    checkbox: ({ checked }) => taskBox(checked),
    heading({ tokens, depth, raw }) {
      const look = BLOCK_HEADER.test(raw) ? ' class="block-header"' : ''
      return `<h${depth}${look}>${this.parser.parseInline(tokens)}</h${depth}>\n`
    },
  },
})

/** "### ROLE ###" stands over a block in a prompt. */
const BLOCK_HEADER = /^(#+) .* \1\s*$/

/** The HTML of block or prompt text, not yet sanitised. */
export function blockHtml(markdown: string): string {
  return unsealHtml(
    unlessTooDeep(
      () => blockMarked.parser(readBlocks(markdown)),
      `<p>${escapeHtml(markdown).replaceAll('\n', '<br>')}</p>`,
    ),
  )
}

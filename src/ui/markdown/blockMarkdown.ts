import { Marked } from 'marked'
import { escapeHtml } from '../../shared/markdown/escapeHtml.ts'
import { unsealHtml } from '../../shared/markdown/sealedText.ts'
import { taskBox } from '../../shared/markdown/writtenText.ts'
import { readBlocks } from './blockTokens.ts'
import { indentedText, linkThat, OPENABLE_LINK, sceneBreak, writtenNumbers } from './meantMarkup.ts'
import { unlessTooDeep } from './unlessTooDeep.ts'

const blockMarked = new Marked({
  renderer: {
    code: indentedText,
    link: linkThat((address) => !OPENABLE_LINK.test(address)),
    html: ({ text }) => escapeHtml(text),
    image({ tokens }) {
      return escapeHtml(this.parser.parseInline(tokens, this.parser.textRenderer))
    },
    checkbox: ({ checked }) => taskBox(checked),
    list: writtenNumbers,
    heading(heading) {
      const { tokens, depth, raw } = heading
      const look = BLOCK_HEADER.test(raw) ? ' class="block-header"' : ''
      return (
        sceneBreak(heading) || `<h${depth}${look}>${this.parser.parseInline(tokens)}</h${depth}>\n`
      )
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

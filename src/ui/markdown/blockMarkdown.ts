import { Marked } from 'marked'
import { escapeHtml } from '../../shared/markdown/escapeHtml.ts'
import { unsealHtml } from '../../shared/markdown/sealedText.ts'
import { taskBox } from '../../shared/markdown/writtenText.ts'
import { readBlocks } from './blockTokens.ts'
import { unlessTooDeep } from './unlessTooDeep.ts'

const blockMarked = new Marked({
  renderer: {
    html: ({ text }) => escapeHtml(text),
    image({ tokens }) {
      return escapeHtml(this.parser.parseInline(tokens, this.parser.textRenderer))
    },
    checkbox: ({ checked }) => taskBox(checked),
    list(list) {
      if (!list.ordered) return false
      // Each entry has the number that is written, whatever the one above it has.
      let next = Number(list.start)
      const entries = list.items.map((item) => {
        const number = Number.parseInt(item.raw, 10)
        const isNext = number === next
        next = number + 1
        const entry = this.listitem(item)
        return isNext ? entry : entry.replace('<li>', `<li value="${number}">`)
      })
      const start = list.start === 1 ? '' : ` start="${list.start}"`
      return `<ol${start}>\n${entries.join('')}</ol>\n`
    },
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

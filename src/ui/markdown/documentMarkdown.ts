// How documents and chat replies are rendered. Unlike block text, HTML in them stays HTML,
// within the sanitiser's limits, and in documents a single line break is none.

import { type Links, Marked, type Token } from 'marked'
import { escapeHtml } from '../../shared/markdown/escapeHtml.ts'
import { unsealHtml } from '../../shared/markdown/sealedText.ts'
import { readWrittenStars } from '../../shared/markdown/writtenStars.ts'
import { taskBox } from '../../shared/markdown/writtenText.ts'
import { LABEL, leadsNowhere, nameOf, sealWords } from './documentWords.ts'
import { emphasisFinder } from './emphasis.ts'
import { parseFrontMatterEntries } from './frontMatter.ts'
import { joinParts } from './joinParts.ts'
import {
  createLexer,
  indentedText,
  linkThat,
  meantMarkup,
  sceneBreak,
  writtenNumbers,
} from './meantMarkup.ts'
import { unlessTooDeep } from './unlessTooDeep.ts'

const documentMarked = new Marked({
  gfm: true,
  tokenizer: {
    ...meantMarkup,
    emStrong: emphasisFinder(readWrittenStars),
    // Before a line break, "<br>" is that break, not another one.
    tag(source) {
      const raw = /^<br *\/?> *\n/i.exec(source)?.[0]
      if (!raw) return false
      return { type: 'html', raw, text: '<br>', block: false, inLink: false, inRawBlock: false }
    },
  },
  renderer: {
    code: indentedText,
    heading: sceneBreak,
    link: linkThat(leadsNowhere),
    image: ({ text }) => `<span data-md-image-alt="">${escapeHtml(text.trim() || 'image')}</span>`,
    checkbox: ({ checked }) => taskBox(checked),
    list(list) {
      // Many count "1. 1. 1.", and mean 1 to 3.
      const isCounted = list.items.every(({ raw }) => Number.parseInt(raw, 10) === 1)
      return !isCounted && writtenNumbers!.call(this, list)
    },
    // Many indent what goes on in an entry a little further than its first line.
    listitem({ tokens }) {
      const entry = this.parser.parse(tokens)
      return `<li>${entry.replace(/(?<=<(?:br|p)>) {1,2}(?! )/g, '')}</li>\n`
    },
  },
})

/** Not yet sanitised. */
export function documentHtml(markdown: string): string {
  return htmlOf(markdown, false)
}

/** The same for a chat reply: a model means the line breaks of an address or a verse. */
export function replyHtml(markdown: string): string {
  return htmlOf(markdown, true)
}

function htmlOf(markdown: string, breaks: boolean): string {
  return unsealHtml(
    unlessTooDeep(
      () => {
        const options = { ...documentMarked.defaults, breaks }
        return documentMarked.parser(createLexer(options).lex(sealWords(markdown)), options)
      },
      `<p>${escapeHtml(markdown)}</p>`,
    ),
  )
}

/** Cuts a document into parts that, rendered one by one, give the same as the whole. */
export function documentParts(markdown: string): string[] {
  return unlessTooDeep(() => {
    const lexer = createLexer({ ...documentMarked.defaults, breaks: true })
    const blocks = lexer.blockTokens(sealWords(markdown))
    const shown = blocks.filter(({ type }) => type !== 'def')
    let open = 0
    const parts = joinParts(shown, (block) => {
      open = Math.max(open + openedTags(block), 0)
      return open > 0
    })
    return parts.map((part) => withDefinitions(part, lexer.tokens.links))
  }, [markdown])
}

const CODE_OR_COMMENT = /(?<!`)(`+)(?!`)[\s\S]*?(?<!`)\1(?!`)|<!--[\s\S]*?(?:-->|$)/g
const TAG = /<(\/?)([a-z][a-z\d-]*)(?=[\s/>])[^<>]*>/gi
const HOLDS_NOTHING = /^(?:area|base|br|col|embed|hr|img|input|link|meta|source|track|wbr)$/i

/** How many more elements a block begins than it ends; what stands in them is one part. */
function openedTags({ type, raw }: Token): number {
  let opened = 0
  if (type === 'code' || !raw.includes('<')) return opened
  for (const [tag, slash, name] of raw.replace(CODE_OR_COMMENT, '').matchAll(TAG)) {
    if (!tag.endsWith('/>') && !HOLDS_NOTHING.test(name)) opened += slash ? -1 : 1
  }
  return opened
}

/** Links may be defined anywhere in a document: a part gets the definitions that it uses. */
function withDefinitions(markdown: string, links: Links): string {
  const used = new Set<string>()
  for (const [, label] of markdown.matchAll(LABEL)) {
    const name = nameOf(label)
    if (Object.hasOwn(links, name)) used.add(name)
  }
  const definitions = Array.from(used, (name) => {
    const { href, title } = links[name]
    const quoted = (text: string) => text.replace(/[\\<>"]/g, '\\$&')
    return `\n\n[${name}]: <${quoted(href)}>${title ? ` "${quoted(title)}"` : ''}`
  })
  return markdown + definitions.join('')
}

/** Built from escaped text alone. */
export function frontMatterHtml(frontMatter: string): string {
  const entries = parseFrontMatterEntries(frontMatter)
  const content = entries
    ? `<dl>${entries.map(({ key, value }) => `<dt>${escapeHtml(key)}</dt><dd>${escapeHtml(value)}</dd>`).join('')}</dl>`
    : `<pre>${escapeHtml(frontMatter)}</pre>`
  return `<div class="md-front-matter" data-front-matter=""><div class="md-front-matter-label">Front matter</div>${content}</div>`
}

// How documents and chat replies are shown. Unlike block text, HTML in them stays HTML, within the sanitiser's
// limits, and in documents a single line break is none. Who writes them puts no backslashes, as the block editor
// does: what stands beside stars, slashes and brackets tells which of them are meant.

import type { Env } from 'markdown-it'
import { escapeHtml } from '../../shared/markdown/escapeHtml.ts'
import { sealAddresses } from '../../shared/markdown/literals.ts'
import { sealSlashes } from '../../shared/markdown/meantSlashes.ts'
import { sealedToMarkdown, sealPlainSigns } from '../../shared/markdown/pastedText.ts'
import { seal, unsealHtml } from '../../shared/markdown/sealedText.ts'
import { readWrittenStars } from '../../shared/markdown/writtenStars.ts'
import { isHtml, readMeantTags, withTags } from './documentTags.ts'
import { parseFrontMatterEntries } from './frontMatter.ts'
import { type Block, blocksOf, joinParts } from './joinParts.ts'
import { createReader } from './reader.ts'
import { unlessTooDeep } from './unlessTooDeep.ts'

const [documentReader, replyReader] = [false, true].map((breaks) => {
  const reader = createReader({ html: true, breaks })
  readWrittenStars(reader)
  readMeantTags(reader)
  const { renderer } = reader
  renderer.rules.image = (tokens, index, options, env) => {
    const text = renderer.renderInlineAsText(tokens[index].children!, options, env).trim()
    return `<span data-md-image-alt="">${escapeHtml(text || 'image')}</span>`
  }
  return reader
})

/** Not yet sanitised. */
export function documentHtml(markdown: string): string {
  return htmlOf(markdown, documentReader)
}

/** The same for a chat reply: a model means the line breaks of an address or a verse. */
export function replyHtml(markdown: string): string {
  return htmlOf(markdown, replyReader)
}

/** A backslash that keeps a sign from being a format. In {"said": "\"Hi\""}, it is text. */
const ESCAPED_FORMAT = /\\[\\`*_~{}[\]()<>#+\-.!|$&]/g

/** The text of a block that says what either is shown as: there, the block editor's backslashes do so. */
export function blockTextOf(markdown: string): string {
  const text = sealSlashes(markdown)
  const escaped = Array.from(text.matchAll(ESCAPED_FORMAT), ({ index }) => ({
    start: index,
    end: index + 2,
  }))
  return sealedToMarkdown(sealPlainSigns(text, escaped))
}

function htmlOf(markdown: string, reader: typeof replyReader): string {
  return unsealHtml(
    unlessTooDeep(
      () => reader.render(prepared(markdown), withTags(markdown)),
      `<p>${escapeHtml(markdown)}</p>`,
    ),
  )
}

/** Between two sources, as in "2020[1][2]": as one link, it would have a single number. */
const SOURCES = /(?<=\[\d+\])(?=\[\d+\])/g

function prepared(markdown: string): string {
  const text = markdown.replace(/\r\n?/g, '\n').replace(SOURCES, seal(''))
  return sealAddresses(sealSlashes(text))
}

/** Cuts a document into parts that, rendered one by one, give the same as the whole. */
export function documentParts(markdown: string, isReply = false): string[] {
  return unlessTooDeep(() => {
    const env: Env = withTags(markdown)
    const reader = isReply ? replyReader : documentReader
    const blocks = blocksOf(reader, prepared(markdown), env)
    const shown = blocks.filter(({ type }) => type !== 'reference_definition')
    let open = 0
    const parts = joinParts(shown, (block) => {
      open = Math.max(open + openedTags(block, env), 0)
      return open > 0
    })
    return parts.map((part) => withDefinitions(part, env.references ?? {}))
  }, [markdown])
}

const CODE_OR_COMMENT = /(?<!`)(`+)(?!`)[\s\S]*?(?<!`)\1(?!`)|<!--[\s\S]*?(?:-->|$)/g
const TAG = /<(\/?)([a-z][a-z\d-]*)(?=[\s/>])[^<>]*>/gi
const HOLDS_NOTHING = /^(?:area|base|br|col|embed|hr|img|input|link|meta|source|track|wbr)$/i

/** How many more elements a block begins than it ends; what stands in them is one part. */
function openedTags({ type, raw }: Block, env: Env): number {
  let opened = 0
  if (type === 'fence' || type === 'code_block' || !raw.includes('<')) return opened
  for (const [tag, slash, name] of raw.replace(CODE_OR_COMMENT, '').matchAll(TAG)) {
    const isElement = isHtml(tag, env) && !tag.endsWith('/>') && !HOLDS_NOTHING.test(name)
    if (isElement) opened += slash ? -1 : 1
  }
  // Within a sentence, what isn't ended there is words.
  return type === 'paragraph_open' && !raw.startsWith('<') ? Math.min(opened, 0) : opened
}

/** A name that a link may go by. */
const NAME = /\[((?:[^[\]\\]|\\.)+)\]/gs

/** Links may be defined anywhere in a document: a part gets the definitions that it uses. */
function withDefinitions(markdown: string, references: NonNullable<Env['references']>): string {
  const names = new Set(Array.from(markdown.matchAll(NAME), ([, name]) => name))
  const definitions = Array.from(names, (name) => {
    const key = documentReader.utils.normalizeReference(name)
    if (!Object.hasOwn(references, key)) return ''
    const { href, title } = references[key]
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

// Tags in documents and chat replies. Those that documents are written with are HTML. Any other one, such as
// <title> in a prompt or <Name> in a letter, is words: as HTML, it would be gone, with what stands behind it.

import type { Env, MarkdownIt as Parser } from 'markdown-it'

/** They hold nothing, nor does the place that a link leads to. */
const ALONE = /^<(?:!--|\/?(?:br|hr|wbr)\b|\/img>|img\s[^<>]*=|a\s+(?:id|name)=)/i

/** Each is HTML only with its end: "<b>" by itself would make all below it bold. */
const PAIRS =
  'a abbr b big blockquote center cite code del details div dl em figure font h1 h2 h3 h4 h5 h6 i iframe ins kbd mark ol p picture pre ruby s samp script small span strike strong sub sup table tt u ul'.split(
    ' ',
  )

/** What is HTML only within such a pair. */
const WITHIN: Record<string, string[]> = {
  details: ['summary'],
  dl: ['dd', 'dt'],
  figure: ['figcaption'],
  ol: ['li'],
  picture: ['source'],
  ruby: ['rp', 'rt'],
  table: ['caption', 'col', 'colgroup', 'tbody', 'td', 'tfoot', 'th', 'thead', 'tr'],
  ul: ['li'],
}

/** Also what is still being written: there, a tag is no other one's end. */
const CODE = /(```+)[\s\S]*?(?:\1|$)|(``?)(?:(?!\2|\n\s*\n)[\s\S])+\2/g

/** The names of those that are HTML in a text, as the reader wants to have them. */
export function withTags(markdown: string): Env & { html: ReadonlySet<string> } {
  const found = markdown.replace(CODE, '').matchAll(/<\/?[a-z][a-z\d]*/gi)
  const tags = new Set(Array.from(found, ([tag]) => tag.toLowerCase()))
  const names = PAIRS.filter((name) => {
    // Of a reply that is being written, the end is still to come.
    const parts = [name, ...(WITHIN[name] ?? [])]
    return tags.has(`<${name}`) && parts.some((part) => tags.has(`</${part}`))
  })
  return { html: new Set(names.flatMap((name) => [name, ...(WITHIN[name] ?? [])])) }
}

/** Whether a text begins with a tag that is HTML. */
export function isHtml(text: string, env: Env = {}): boolean {
  const [, name = ''] = /^<\/?([a-z][a-z\d]*)/i.exec(text) ?? []
  return (env.html as Set<string> | undefined)?.has(name.toLowerCase()) || ALONE.test(text)
}

/** In "Use <b> here", it is a word, also where others are HTML: all below would be bold. */
function lacksEnd(text: string): boolean {
  const name = /^<([a-z][a-z\d]*)/i.exec(text)?.[1].toLowerCase() ?? ''
  if (name === 'p' || !PAIRS.includes(name)) return false
  // Only up to the first one: a long line may have thousands of tags.
  const codeAndEnds = text.matchAll(new RegExp(`${CODE.source}|</${name}`, 'gi'))
  return !codeAndEnds.some(([found]) => found.startsWith('<'))
}

export function readMeantTags({ inline, renderer }: Parser): void {
  inline.ruler.before('html_inline', 'word', (state, silent) => {
    const { src, pos, env } = state
    if (src[pos] !== '<') return false
    const text = src.slice(pos)
    const isMentioned = () => pos > 0 && !ALONE.test(text) && lacksEnd(text)
    if (isHtml(text, env) && !isMentioned()) return false
    if (!silent) state.pending += '<'
    state.pos += 1
    return true
  })
  renderer.rules.html_block = (tokens, index, _, env) =>
    tokens[index].content
      .trimEnd()
      .replace(/<[^<]*/g, (tag) => (isHtml(tag, env) ? tag : `&lt;${tag.slice(1)}`))
}

// Tags in documents and chat replies. Those that documents are written with are HTML. Any other one, such as
// <title> in a prompt or <Name> in a letter, is words: as HTML, it would be gone, with what stands behind it.

import { NO_BRACKETED_ADDRESS } from '../../shared/markdown/literals.ts'
import { seal } from '../../shared/markdown/sealedText.ts'
import { CODE } from './outsideCode.ts'

/** They hold nothing, nor does the place that a link leads to. */
const ALONE = /^<(?:\/?(?:br|hr|wbr)\b|img\s[^<>]*=|a\s+(?:id|name)=)/i

/** Each is HTML only with its end: "<b>" by itself would make all below it bold. */
const PAIRS = new Set(
  'a abbr b big blockquote center cite code del details div dl em figure font h1 h2 h3 h4 h5 h6 i iframe ins kbd list mark p picture pre ruby s samp script small span strike strong sub sup table tt u'.split(
    ' ',
  ),
)

/** What is HTML only within such a pair. */
const WITHIN = new Map(
  Object.entries({
    details: 'summary',
    dl: 'dd dt',
    figure: 'figcaption',
    list: 'li',
    picture: 'source',
    ruby: 'rp rt',
    table: 'caption col colgroup tbody td tfoot th thead tr',
  }).flatMap(([pair, names]) => names.split(' ').map((name) => [name, pair] as const)),
)

/** In "a <b and b> c" is none, and what stands in code is no other one's end. */
const TAG = new RegExp(
  `${CODE}|<(?<slash>/?)(?<written>[a-z][a-z\\d]*)(?:\\s*/?>|\\s[^<>]*=|\\s+\\w+\\s*/?>)`,
  'gi',
)

const BEGUN = new RegExp(`(?<!\\\\|\\]\\(|\\]: *)<${NO_BRACKETED_ADDRESS}(?=[a-z/!?])`, 'gi')

/** Seals those that are words. */
export function sealTags(markdown: string): string {
  if (!markdown.includes('<')) return markdown
  const html = findHtml(markdown)
  const lastCommentEnd = markdown.lastIndexOf('-->')
  return markdown.replace(BEGUN, (sign, index: number) => {
    const isComment = markdown.startsWith('<!--', index) && index < lastCommentEnd
    return isComment || html.has(index) ? sign : seal(sign)
  })
}

/** Where HTML's tags begin. */
function findHtml(markdown: string): Set<number> {
  const html = new Set<number>()
  /** By the pair that they wait for the end of. */
  const waiting = new Map<string, { index: number; begins: boolean }[]>()
  for (const { index, 0: tag, groups } of markdown.matchAll(TAG)) {
    const { slash, written = '' } = groups!
    const name = written.toLowerCase().replace(/^[ou]l$/, 'list')
    const pair = WITHIN.get(name) ?? name
    if (ALONE.test(tag)) html.add(index)
    if (!PAIRS.has(pair)) continue
    const tags = waiting.get(pair) ?? []
    waiting.set(pair, tags)
    if (name !== pair || !slash) {
      tags.push({ index, begins: name === pair })
      continue
    }
    const start = tags.findLastIndex(({ begins }) => begins)
    if (start >= 0) for (const tag of [{ index }, ...tags.splice(start)]) html.add(tag.index)
  }
  // Of a reply that is being written, the end is still to come: a table with rows is one by now.
  for (const tags of waiting.values()) {
    const start = tags.findIndex(({ begins }) => begins)
    const isAtLineStart = start >= 0 && /^$|\n/.test(markdown.charAt(tags[start].index - 1))
    if (isAtLineStart && tags[start + 1]?.begins === false) {
      for (const { index } of tags.slice(start)) html.add(index)
    }
  }
  return html
}

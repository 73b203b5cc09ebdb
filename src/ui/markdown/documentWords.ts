// Words in documents and chat replies that look like markup. Who writes these puts no backslashes, as the
// block editor does: a sign that nobody meant would vanish, and a number become another one.

import { NO_BRACKETED_ADDRESS } from '../../shared/markdown/literals.ts'
import { seal } from '../../shared/markdown/sealedText.ts'
import { TEXT_SIGNS } from './meantMarkup.ts'
import { sealBars } from './tableBars.ts'

/** What documents are written with. A prompt has other tags, such as <title>, to mark its parts. */
const WITHOUT_END = 'a br col dd dt hr img li p rp rt tbody td tfoot th thead tr wbr'
const WITH_END =
  'abbr b big blockquote caption center cite code colgroup del details div dl em figcaption figure font h1 h2 h3 h4 h5 h6 i iframe ins kbd mark ol picture pre q ruby s samp script small span strike strong sub sup table tt u ul var'

/** A tag is HTML only where its partner stands, too: "<b>" by itself would make all below it bold. */
const PARTNERS = new Map([
  ...WITHOUT_END.split(' ').flatMap((name) => [`<${name}`, `</${name}`].map((tag) => [tag, tag])),
  ...WITH_END.split(' ').flatMap((name) => [
    [`<${name}`, `</${name}`],
    [`</${name}`, `<${name}`],
  ]),
  ['<source', '<picture'],
  ['<summary', '<details'],
  ['</summary', '<details'],
  ['<!--', '-->'],
] as [string, string][])

/** In "a <b and b> c" is no tag. */
const TAG = '/?[a-z][a-z\\d]*(?=\\s*/?>|\\s[^<>]*=|\\s+\\w+\\s*/?>)'

/** Words, whatever they look like. */
const WORDS = new RegExp(
  [
    '(?:\\b[a-z]:|(?<![\\w\\\\])\\\\)(?:\\\\[\\w.$!#@~&+\\-][^\\s\\\\/<>|*?"`]*)+', // \\server\_new
    '(?<escaped>\\\\[!-/:-@[-`{-~])',
    '(?<=\\d)\\*+(?=\\d)|(?<=/)\\*+(?=\\.\\w)', // 60*40*30 cm, src/*.ts
    '(?<=[\\p{Ps}\\p{Pi}"])[*_]+(?=[\\p{Pe}\\p{Pf}"])', // (___)
    '(?<=^|[\\s\\p{Ps}])__+(?=[\\p{Pd}/.:]_)|(?<=_[\\p{Pd}/.:])__+(?![\\p{L}\\p{N}])', // __/__/____
    '(?<=@)_', // @_anna_
    TEXT_SIGNS,
    `(?<!\\]\\(|\\]: *)<${NO_BRACKETED_ADDRESS}(?=[a-z/!?])(?=(?<name>!--|${TAG})?)`,
  ].join('|'),
  'gimu',
)

export function sealWords(markdown: string): string {
  const tags = new Set(markdown.toLowerCase().match(/<\/?[a-z][a-z\d]*|-->/g))
  const words = withSums(withLinesOfNames(markdown)).replace(WORDS, (found, ...details) => {
    const { escaped, name } = details.at(-1) as { escaped?: string; name?: string }
    const partner = name && PARTNERS.get(`<${name.toLowerCase()}`)
    return escaped || (partner && tags.has(partner)) ? found : seal(found)
  })
  return words.includes('|') ? sealBars(words) : words
}

/** Lines that begin with "+" and "-" are a sum, or what has changed: as lists, they would lose their signs. */
function withSums(markdown: string): string {
  if (!markdown.includes('+ ')) return markdown
  return markdown.replace(/^( {0,3})[-+] .*(?:\n\1[-+] .*)+/gm, (lines) => {
    if (!/^ *\+/m.test(lines) || !/^ *-/m.test(lines)) return lines
    return lines.replace(/[-+](?<=^ *.)|\n/gm, seal)
  })
}

export const LABEL = /\[((?:[^[\]\\]|\\.)+)\]/gs
const DEFINED = /^ {0,3}\[((?:[^[\]\\\n]|\\.)+)\]:/gm
const DEFINITIONS = new RegExp(`(?:${DEFINED.source}(?! *(?:#|<>)).*(?:\\n|$))+`, 'gm')
/** The number of a source, as in "2020[1]": as a link, it would lose its brackets. */
const SOURCE = /(?<!\])\[(?=\^?\d+\](?![[(:]))/g

/** "[Hotel]: …" is a line to read, unless a link goes by that name, or by one of those beside it. */
function withLinesOfNames(markdown: string): string {
  if (!markdown.includes(']:')) return markdown
  const text = markdown.replace(SOURCE, seal)
  const links = text.replace(DEFINED, '').matchAll(LABEL)
  const names = new Set(Array.from(links, ([, label]) => nameOf(label)))
  return text.replace(DEFINITIONS, (lines) => {
    const isLinked = [...lines.matchAll(DEFINED)].some(([, name]) => names.has(nameOf(name)))
    return isLinked ? lines : lines.replaceAll(']:', `${seal(']')}:`)
  })
}

export const nameOf = (label: string) =>
  label.trim().replace(/\s+/g, ' ').toUpperCase().toLowerCase()

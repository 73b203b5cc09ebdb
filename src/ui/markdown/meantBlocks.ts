// Which lines begin a list, a quote, a heading or a rule: those that somebody meant as such. Any other is a
// line of text, with all its signs.

import type { MarkdownIt as Parser, StateBlock } from 'markdown-it'
import { anyOf } from '../../shared/markdown/anyOf.ts'
import { signsOfChange } from '../../shared/markdown/lineKinds.ts'
import { fenceLengthAt, lineText } from '../../shared/markdown/textGrammar.ts'
import { isHtml } from './documentTags.ts'
import { type ReadBlock, readTables } from './tables.ts'

type IsText = (state: StateBlock, line: number, end: number) => boolean

export function readMeantBlocks({ block, options }: Parser): void {
  const { ruler } = block
  // In the order of the parser.
  const [table, code, fence, quote, rule, list, address, html, heading, title] = ruler.getRules('')
  const unless =
    (isText: IsText, read: ReadBlock): ReadBlock =>
    (state, line, end, silent) =>
      !isText(state, line, end) && read(state, line, end, silent)
  // What each of them ends.
  const text = ['paragraph', 'reference', 'blockquote']
  ruler.at('table', readTables(table), { alt: ['paragraph', 'reference'] })
  ruler.at('code', (state, line, end, silent) => {
    const last = options.breaks ? endOfCode(state, line, end) : end
    return last > line && code(state, line, last, silent)
  })
  ruler.at('fence', unless(isOpenFence, fence), { alt: [...text, 'list'] })
  // In documents and replies, a quote goes on in the lines right below it.
  const ownLines: ReadBlock = (state, line, end, silent) =>
    quote(state, line, options.html ? end : endOfQuote(state, line, end), silent)
  ruler.at('blockquote', unless(isMoreThan, ownLines), { alt: [...text, 'list'] })
  ruler.at('hr', unless(isLineToWriteOn, rule), { alt: [...text, 'list'] })
  ruler.at(
    'list',
    unless((state, line) => isSum(state, line) || isMonth(state, line), list),
    { alt: text },
  )
  ruler.at('reference', unless(isNote, address))
  ruler.at('html_block', unless(isWord, html), { alt: text })
  ruler.at('heading', unless(isSceneBreak, heading), { alt: text })
  ruler.at(
    'lheading',
    (state, line, end, silent) =>
      (silent || isTitle(state, line, end)) && title(state, line, end, silent),
    { alt: ['reference'] },
  )
  // A line that holds only a tag that is text is no part of the list above it.
  const endsList: ReadBlock = (state, line, _, silent) =>
    silent &&
    state.sCount[line] < state.blkIndent &&
    /^<\/?[a-z][^<>]*>\s*$/i.test(lineText(state, line)) &&
    isWord(state, line)
  ruler.before('paragraph', 'tag', endsList, { alt: ['paragraph'] })
}

/**
 * "```" without an end would take in all below. So it does in documents and replies: those may still
 * be written. But "~~~~~" is a line there, too.
 */
function isOpenFence(state: StateBlock, line: number, end: number): boolean {
  const mayGoOn = state.md.options.html && !/^~.*~\s*$/.test(lineText(state, line))
  const isOwn = state.sCount[line] >= state.blkIndent
  return isOwn && !mayGoOn && fenceLengthAt(state, line, end) === 0
}

/** In indented lines, the block editor has stored these as they are: read as text, they could vanish. */
const MAY_FORMAT = /[\\*_`]|&#?\w+;|~~|<\S|\]\(/
const WORDS = /^(?!\d{1,9}[.)] )["'“„«(¿¡]*[\p{L}\p{N}]/u

/** Indented lines right above words are no code, but begin their paragraph, or have their chords. */
function endOfCode(state: StateBlock, first: number, end: number): number {
  let start = first
  let line = first
  while (line < end && (state.isEmpty(line) || state.sCount[line] - state.blkIndent >= 4)) {
    line += 1
    if (state.isEmpty(line - 1)) start = line
  }
  const isText = start < line && line < end && WORDS.test(lineText(state, line))
  return isText && !MAY_FORMAT.test(state.getLines(start, line, 0, false)) ? start : end
}

function endOfQuote(state: StateBlock, first: number, end: number): number {
  let line = first
  while (line < end && lineText(state, line).startsWith('>')) line += 1
  return line
}

const MORE_THAN = anyOf(
  'u',
  /^>=/, // >= 18 years
  /^>(?!\d+[.)] )\d/, // >38.5 °C, but not ">1. One"
  /^>(?! ?\d+[.)] )[^\p{L}]{0,6}\d[^:]{0,20}: /u, // > 50 €: free
)
/** There, nobody quotes a number. */
const MORE_THAN_IN_LIST = /^>[^\p{L}]{0,5}\d/u

/** These are no quotes, unless other words are quoted below them. */
function isMoreThan(state: StateBlock, line: number, end: number): boolean {
  const amount = state.listIndent < 0 ? MORE_THAN : MORE_THAN_IN_LIST
  const below = line + 1 < end ? lineText(state, line + 1) : ''
  return amount.test(lineText(state, line)) && (!below.startsWith('>') || amount.test(below))
}

/** Three underscores make a rule, but in a list, or with more of them, they are a line to write on. */
function isLineToWriteOn(state: StateBlock, line: number): boolean {
  const text = lineText(state, line)
  return text.startsWith('_') && (state.level > 0 || !/^(?:_\s*){3}$/.test(text))
}

/** As in "items[0](event)" and "items[0]()", but not in "[MIT](LICENSE)" or "[Help](get-help)". */
export function leadsNowhere(address: string): boolean {
  return /^(?![A-Z]+$)[^/.#?:-]*$/.test(address)
}

const PAGE = /^(?:https?:|mailto:|#|\.{0,2}\/)|\.(?:md|html?)(?:#|$)/

/** "[Guide]: Marie" and "[Size]: XL" are lines to read, unless a link goes by that name. */
function isNote(state: StateBlock, line: number): boolean {
  const [, label, address] = /^\[([^\]]+)\]:\s*([^\s<>]+)/.exec(lineText(state, line)) ?? []
  if (!label) return false
  const name = state.md.utils.normalizeReference(label)
  const { linked, mentioned, hasLinks } = namesIn(state)
  if (linked.has(name)) return false
  if (PAGE.test(address)) {
    // In a reply, "[1]: https://a.b" is a source to read, too. Many a document has such lines left over.
    return state.md.options.breaks && address.startsWith('http') && !hasLinks
  }
  // "Ask [Guide]." is no link to "Marie", nor to "Yes.", but "[License]" is one to "LICENSE".
  return leadsNowhere(address) || /[^\w/]$/.test(address) || !mentioned.has(name)
}

interface Names {
  /** As in "[her][Guide]". */
  linked: ReadonlySet<string>
  /** As in "[Guide]". */
  mentioned: ReadonlySet<string>
  /** Whether any of these is defined. */
  hasLinks: boolean
}

const namesOfTexts = new WeakMap<StateBlock, Names>()

/** The names that links may go by. */
function namesIn(state: StateBlock): Names {
  const known = namesOfTexts.get(state)
  if (known) return known
  const find = (names: RegExp) =>
    new Set(
      Array.from(state.src.matchAll(names), ([, name]) => state.md.utils.normalizeReference(name)),
    )
  const mentioned = find(/\[([^[\]]+)\](?![:(])/g)
  const hasLinks = !mentioned.isDisjointFrom(find(/^ *\[([^[\]]+)\]:/gm))
  const names = { linked: find(/(?<=\])\[([^[\]]+)\]/g), mentioned, hasLinks }
  namesOfTexts.set(state, names)
  return names
}

/** A tag that isn't HTML, and a comment without an end. Below <a name="…">, a heading may begin. */
function isWord(state: StateBlock, line: number): boolean {
  const tag = lineText(state, line)
  const isOpen = tag.startsWith('<!--') && !state.src.includes('-->', state.bMarks[line])
  return isOpen || /^<a\b/i.test(tag) || !isHtml(tag, state.env)
}

/** "#" by itself is a break between two scenes. */
function isSceneBreak(state: StateBlock, line: number): boolean {
  return /^#[#\s]*$/.test(lineText(state, line))
}

/** Below a sentence, an amount, a line to sign on, or the only line of front matter, dashes are a line. */
const TITLE = /^(?![a-z]+:).*(?<![.,:;!€$£。，：；_]|,\d\d)$/

function isTitle(state: StateBlock, line: number, end: number): boolean {
  const text = lineText(state, line).trimEnd()
  const below = line + 1 < end ? lineText(state, line + 1).trimEnd() : ''
  // "Usage:" is one if its line is as long.
  const isUnderlined = text.endsWith(':') && below.length >= text.length
  return /^(?:==+|---+)$/.test(below) && (isUnderlined || TITLE.test(text))
}

/** In "12. 6." and "- 12. 6.", the second number is no other entry's, unless a list goes on below. */
function isMonth(state: StateBlock, line: number): boolean {
  const entry = state.tokens.at(-1)
  const isNumber = (line: number) => /^\d/.test(lineText(state, line))
  if (entry?.type !== 'list_item_open' || entry.map![0] !== line || !isNumber(line)) return false
  const isInEntry = line + 1 < state.lineMax && state.sCount[line + 1] >= state.blkIndent
  return !(isInEntry && isNumber(line + 1))
}

const sums = new WeakMap<StateBlock, Set<number>>()

/** "+ 19,00 €" and "- 50,00 €" say what was gained and lost. */
function isSum(state: StateBlock, line: number): boolean {
  const starts = sums.get(state) ?? sumsIn(state.src)
  sums.set(state, starts)
  return starts.has(state.bMarks[line])
}

/** Where their lines start. Empty lines may part them: then, the signs of all count. */
function sumsIn(text: string): Set<number> {
  const starts = new Set<number>()
  if (!/^\+ /m.test(text)) return starts
  for (const { index, 0: all } of text.matchAll(/^[-+] .*(?:\n+[-+] .*)*/gm)) {
    const signsOfAll = signsOfChange(all) || (/^\+ \p{Sc}?\d/mu.test(all) ? '+' : '')
    // Below a list, a sum may stand by itself.
    for (const { index: start, 0: lines } of all.matchAll(/.+(?:\n.+)*/g)) {
      const signs = signsOfChange(lines) || signsOfAll
      for (const { index: place, 0: sign } of lines.matchAll(/^[-+]/gm)) {
        if (signs.includes(sign)) starts.add(index + start + place)
      }
    }
  }
  return starts
}

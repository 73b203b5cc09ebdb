// The guides' answer to a question about the application, for an AI model: the best sections
// with their addresses, as much as its reader can take, and how to answer from them.

import { cutText } from '../cutText.ts'
import { guideWebUrl } from './addresses.ts'
import type { HelpSearchEntry } from './entries.ts'
import { withoutLinks } from './plainHelpText.ts'
import type { HelpSearch, HelpSearchResult } from './search.ts'

export type GuideReader = 'local' | 'cloud'
type Limits = { sections: number; chars: number }

export const GUIDE_RESULT_LIMITS: Record<GuideReader, Limits> = {
  local: { sections: 3, chars: 3500 },
  cloud: { sections: 5, chars: 12_000 },
}
/** The right section is nearly always among the first few, but often not the very first. */
const LIKELY_RESULTS = 3
/** The share of the best score from which a further section joins the answer. */
const RELATIVE_SCORE = 0.75

export const NO_GUIDE_SECTIONS =
  'No guide section matches this question. Tell the person the guides do not cover it.'
const ANSWER_NOTE =
  "Answer only from these sections. If they don't say how to do what was asked, say the guides don't cover it."
/** A larger model knows what a newcomer means by other names. */
const RETRY_NOTE =
  'Before you say so, search once more in the words of the guides, such as block, prompt, variable, library, member or computer.'
const CITE_NOTE =
  'End your answer with the link of the section your answer comes from: each section above has its own Link.'
const SHORTENED_NOTE = '\n(The guide has more: open the link.)'

type SectionBlock = { entry: HelpSearchEntry; block: string }

export function guideSearchResult(
  help: HelpSearch,
  entries: readonly HelpSearchEntry[],
  question: string,
  reader: GuideReader,
): string {
  const limits = GUIDE_RESULT_LIMITS[reader]
  const results = help.search(question, 3 * limits.sections).filter(hasText)
  const best = results[0]
  if (!best) return NO_GUIDE_SECTIONS

  const header = `Guide sections for "${question.trim()}":`
  const unknown = help.unknownWords(question).map((word) => `"${word}"`)
  const closing = [
    ...(unknown.length > 0 ? [`The guides don't mention ${unknown.join(' or ')} anywhere.`] : []),
    ANSWER_NOTE,
    ...(reader === 'local'
      ? [`End your answer with this link: [${sectionName(best)}](${sectionLink(best)})`]
      : [RETRY_NOTE, CITE_NOTE]),
  ].join('\n')
  const blocks = sectionBlocks(results, entries, limits, header.length + closing.length + 4)
  return [header, ...blocks, closing].join('\n\n')
}

/** The sections that answer together, the weightiest first. */
function pickSections(
  results: readonly HelpSearchResult[],
  entries: readonly HelpSearchEntry[],
): HelpSearchEntry[] {
  const best = results[0]
  if (!best) return []
  const below = sectionsBelow(best, entries)
  const others = results.filter(
    ({ score }, place) => place < LIKELY_RESULTS || score >= RELATIVE_SCORE * best.score,
  )
  // What a guide begins with is explained right below.
  const picked = [
    best,
    ...below.slice(0, 1),
    ...others.slice(0, LIKELY_RESULTS),
    ...below,
    ...others,
  ]
  return picked.filter((entry, place) => picked.findIndex((it) => isSame(it, entry)) === place)
}

/** What belongs to a section: to a guide's beginning, all of the guide. */
function sectionsBelow(
  { slug, anchor, heading }: HelpSearchEntry,
  entries: readonly HelpSearchEntry[],
): HelpSearchEntry[] {
  const after = entries.slice(
    entries.findIndex((entry) => entry.slug === slug && entry.anchor === anchor) + 1,
  )
  const end = after.findIndex(
    (entry) => entry.slug !== slug || (anchor !== '' && entry.parent !== heading),
  )
  return after.slice(0, end < 0 ? undefined : end).filter(hasText)
}

/** The picked sections that fit beside `reserved` characters, in reading order. */
function sectionBlocks(
  results: readonly HelpSearchResult[],
  entries: readonly HelpSearchEntry[],
  limits: Limits,
  reserved: number,
): string[] {
  const kept: SectionBlock[] = []
  let used = reserved
  for (const entry of pickSections(results, entries)) {
    if (kept.length === limits.sections) break
    let block = sectionBlock(entry)
    if (used + block.length + 2 > limits.chars) {
      if (kept.length > 0) break
      const room = limits.chars - used - sectionBlock(entry, '').length - 2
      block = sectionBlock(entry, shorten(guideSectionText(entry.text), room))
    }
    kept.push({ entry, block })
    used += block.length + 2
  }
  return inReadingOrder(kept, entries).map(({ block }) => block)
}

/** The best stays first; the others follow guide by guide, as they stand on their pages. */
function inReadingOrder(
  sections: readonly SectionBlock[],
  entries: readonly HelpSearchEntry[],
): SectionBlock[] {
  const guides = [...new Set(sections.map(({ entry }) => entry.slug))]
  const guideOf = ({ entry }: SectionBlock) => guides.indexOf(entry.slug)
  const placeOf = ({ entry }: SectionBlock) => entries.findIndex((other) => isSame(other, entry))
  const others = sections
    .slice(1)
    .sort((a, b) => guideOf(a) - guideOf(b) || placeOf(a) - placeOf(b))
  return [...sections.slice(0, 1), ...others]
}

function sectionName({ guideTitle, parent, heading, anchor }: HelpSearchEntry): string {
  if (anchor === '') return guideTitle
  return [guideTitle, ...(parent ? [parent] : []), heading].join(': ')
}

function sectionLink({ slug, anchor }: HelpSearchEntry): string {
  return guideWebUrl(slug, anchor)
}

function sectionBlock(entry: HelpSearchEntry, text = guideSectionText(entry.text)): string {
  const description = entry.anchor === '' && entry.description ? `${entry.description}\n\n` : ''
  return `## ${sectionName(entry)}\nLink: ${sectionLink(entry)}\n\n${description}${text}`
}

/** A section's markdown, without what a model can't use. */
function guideSectionText(markdown: string): string {
  return withoutLinks(markdown)
    .replace(/[^\S\n]+$/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .replace(/^(\s*(?:\d+\.|[-*+])\s.*)\n\n(?=\s*(?:\d+\.|[-*+])\s)/gm, '$1\n')
    .trim()
}

function hasText(entry: HelpSearchEntry): boolean {
  return Boolean(entry.description) || guideSectionText(entry.text) !== ''
}

function shorten(text: string, room: number): string {
  const length = room - SHORTENED_NOTE.length
  if (length <= 0) return ''
  const beginning = cutText(text, length)
  const lineEnd = beginning.lastIndexOf('\n')
  const kept = lineEnd > length / 2 ? beginning.slice(0, lineEnd) : beginning
  return kept.trimEnd() + SHORTENED_NOTE
}

function isSame(a: HelpSearchEntry, b: HelpSearchEntry): boolean {
  return a.slug === b.slug && a.anchor === b.anchor
}

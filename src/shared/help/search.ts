// Ranks the sections of the guides against a question in the person's own words: Okapi BM25
// over weighted fields, with bonuses for words that stand in a section's heading or in its
// guide's title. The interface and the back end must rank alike.

import { createAskedIndex } from './asked.ts'
import type { HelpSearchEntry } from './entries.ts'
import { plainHelpText } from './plainHelpText.ts'
import { createSpelling } from './spelling.ts'
import {
  ACTION_WORDS,
  helpSearchTokens,
  QUESTION_WORDS,
  questionTokens,
  stem,
  synonymsOf,
  writtenWords,
} from './words.ts'

const K1 = 1.2
const B = 0.75
const HEADING_WEIGHT = 3
const TITLE_WEIGHT = 2
const HEADING_BONUS = 3
const TITLE_BONUS = 2
/** The share of the heading bonus for a guide's beginning whose title lacks a word. */
const INTRO_BONUS = 0.5
/** The shortest length that counts, as a share of the average. */
const MIN_LENGTH = 1
/** A word in this share of the sections says nothing about the topic. */
const COMMON_SHARE = 0.25
const SYNONYM_WEIGHT = 0.6
const ACTION_SHARE = 0.5
/** What people have asked says more about a section than its text does. */
const ASKED_BONUS = 3.3

export type HelpSearchResult = HelpSearchEntry & { score: number }

export type HelpSearch = {
  /** The best first. */
  search(query: string, limit?: number): HelpSearchResult[]
  /** The words of a question that no guide holds. */
  unknownWords(query: string): string[]
}

/** What is counted once of each section. */
type IndexedEntry = {
  entry: HelpSearchEntry
  counts: ReadonlyMap<string, number>
  length: number
  headingTerms: ReadonlySet<string>
  titleTerms: ReadonlySet<string>
  topicTerms: ReadonlySet<string>
}
type WeighedEntry = IndexedEntry & { headingWeight: number; titleWeight: number }

/** A word of the question with the words that stand for it, and what it says of the topic. */
type QueryTerm = { term: string; variants: [string, number][]; topicWeight: number }
type Question = { terms: QueryTerm[]; topics: QueryTerm[]; topicTotal: number }

export function createHelpSearch(entries: readonly HelpSearchEntry[]): HelpSearch {
  const work = prepareHelpSearch(entries)
  let step = work.next()
  while (!step.done) step = work.next()
  return step.value
}

/** Reading all sections takes a while; it may rest at each `yield`. */
export function* prepareHelpSearch(
  entries: readonly HelpSearchEntry[],
): Generator<void, HelpSearch> {
  const indexed: IndexedEntry[] = []
  for (const entry of entries) {
    indexed.push(indexEntry(entry))
    yield
  }
  const averageLength = sumOf(indexed, ({ length }) => length) / Math.max(indexed.length, 1)
  const frequencies = new Map<string, number>()
  const guidesByHeadingTerm = new Map<string, Set<string>>()
  for (const { entry, counts, headingTerms } of indexed) {
    for (const term of counts.keys()) frequencies.set(term, (frequencies.get(term) ?? 0) + 1)
    if (entry.anchor === '') continue
    for (const term of headingTerms) {
      const guides = guidesByHeadingTerm.get(term) ?? new Set()
      guidesByHeadingTerm.set(term, guides.add(entry.slug))
    }
  }

  const weighed: WeighedEntry[] = indexed.map((entry) => ({
    ...entry,
    headingWeight: sumOf([...entry.headingTerms], headingIdf),
    titleWeight: sumOf([...entry.titleTerms], idf),
  }))
  yield
  const { findAsked, askedWords } = yield* createAskedIndex(entries)
  const readSpelling = createSpelling(new Set([...frequencies.keys(), ...askedWords]))
  return { search, unknownWords }

  function search(query: string, limit = 10): HelpSearchResult[] {
    const asked = readSpelling(questionTokens(query))
    const question = readQuestion(asked)
    if (question.terms.length === 0) return []
    const alike = findAsked(asked, query)
    return weighed
      .map((entry, place) => ({
        ...entry.entry,
        score: scoreOf(entry, question) + ASKED_BONUS * alike[place]!,
      }))
      .filter(({ score }) => score > 0)
      .sort((a, b) => b.score - a.score)
      .slice(0, limit)
  }

  function unknownWords(query: string): string[] {
    return [...new Set(writtenWords(query))].filter(
      (word) => !readSpelling([stem(word)]).some((term) => frequencies.has(term)),
    )
  }

  function idf(term: string): number {
    const frequency = frequencies.get(term) ?? 0
    return Math.log(1 + (indexed.length - frequency + 0.5) / (frequency + 0.5))
  }

  /** A heading word that many guides share counts for less. */
  function headingIdf(term: string): number {
    return idf(term) / (1 + Math.log2(guidesByHeadingTerm.get(term)?.size ?? 1))
  }

  function readQuestion(asked: readonly string[]): Question {
    const different = [...new Set(asked)]
    const telling = different.filter((term) => !QUESTION_WORDS.has(term))
    const terms = (telling.length > 0 ? telling : different).map(readTerm)
    const rare = terms.filter(
      ({ term }) => (frequencies.get(term) ?? 0) < indexed.length * COMMON_SHARE,
    )
    const topics = rare.length > 0 ? rare : terms
    return { terms, topics, topicTotal: sumOf(topics, ({ topicWeight }) => topicWeight) }
  }

  function scoreOf(entry: WeighedEntry, { terms, topics, topicTotal }: Question): number {
    const { counts, headingTerms, titleTerms } = entry
    const length = Math.max(entry.length, averageLength * MIN_LENGTH)
    const norm = K1 * (1 - B + (B * length) / averageLength)

    let score = 0
    let headingScore = 0
    let titleScore = 0
    for (const { variants, topicWeight } of terms) {
      const present = variants.filter(([term]) => counts.has(term))
      score += bestOf(present, (term) => {
        const count = counts.get(term) ?? 0
        return (idf(term) * count * (K1 + 1)) / (count + norm)
      })
      headingScore += bestOf(present, (term) => (headingTerms.has(term) ? headingIdf(term) : 0))
      titleScore += bestOf(present, (term) => (titleTerms.has(term) ? idf(term) * topicWeight : 0))
    }

    if (titleScore > 0) {
      score += titleScore * TITLE_BONUS * (titleScore / entry.titleWeight) ** 2
    }
    if (headingScore > 0) {
      const hits = sumOf(
        topics,
        ({ variants, topicWeight }) =>
          topicWeight * bestOf(variants, (term) => (entry.topicTerms.has(term) ? 1 : 0)),
      )
      const isWhole = entry.entry.anchor !== '' || terms.every(({ term }) => headingTerms.has(term))
      score +=
        headingScore *
        HEADING_BONUS *
        (headingScore / entry.headingWeight) *
        (hits / topicTotal) ** 2 *
        (isWhole ? 1 : INTRO_BONUS)
    }
    return score
  }
}

function indexEntry(entry: HelpSearchEntry): IndexedEntry {
  const heading = helpSearchTokens(entry.anchor === '' ? entry.guideTitle : entry.heading)
  const title = helpSearchTokens(entry.guideTitle)
  const parent = helpSearchTokens(entry.parent ?? '')
  const counts = new Map<string, number>()
  let length = 0
  const count = (terms: readonly string[], weight: number) => {
    for (const term of terms) counts.set(term, (counts.get(term) ?? 0) + weight)
    length += terms.length * weight
  }
  count(heading, HEADING_WEIGHT)
  count(title, TITLE_WEIGHT)
  count(helpSearchTokens(entry.description ?? ''), TITLE_WEIGHT)
  count(parent, TITLE_WEIGHT)
  count(helpSearchTokens(plainHelpText(entry.text)), 1)
  return {
    entry,
    counts,
    length,
    headingTerms: new Set(heading),
    titleTerms: new Set(title),
    topicTerms: new Set([...heading, ...title, ...parent]),
  }
}

function readTerm(term: string): QueryTerm {
  const synonyms = [...synonymsOf(term)].map((other): [string, number] => [other, SYNONYM_WEIGHT])
  return {
    term,
    variants: [[term, 1], ...synonyms],
    topicWeight: ACTION_WORDS.has(term) ? ACTION_SHARE : 1,
  }
}

/** What the best of a word's variants is worth, synonyms at their lower weight. */
function bestOf(variants: readonly [string, number][], worth: (term: string) => number): number {
  let best = 0
  for (const [term, weight] of variants) best = Math.max(best, weight * worth(term))
  return best
}

function sumOf<Item>(items: readonly Item[], value: (item: Item) => number): number {
  return items.reduce((sum, item) => sum + value(item), 0)
}

/**
 * Finds the sections that people have asked about in such words. Who reads no guides doesn't know what
 * they call a thing: so each section keeps such questions, and a new one is compared with them.
 */

import type { HelpSearchEntry } from './entries.ts'
import { PEOPLES_WORDS, SYNONYM_GROUPS } from './synonyms.ts'
import { questionTokens, stems, wordPairs } from './words.ts'

const SYNONYM_WEIGHT = 0.6
/** "Back to" and "not see" say what the words alone don't. */
const PAIR_WEIGHT = 0.3
const SYNONYMS = [...SYNONYM_GROUPS, ...PEOPLES_WORDS].map(stems)

/** Words that stand for each other, with what it is worth to find each. */
type Variants = readonly (readonly [term: string, worth: number])[]

/** `findAsked` gives how well the questions of each section, in the order of the entries, go with a new one. */
export function* createAskedIndex(entries: readonly HelpSearchEntry[]) {
  const askedWords = new Set<string>()
  const sections: string[][] = []
  for (const { asked = [] } of entries) {
    const terms = asked.flatMap((question) => {
      const words = questionTokens(question)
      for (const word of words) askedWords.add(word)
      return [...new Set([...words, ...wordPairs(question), whole(words)])]
    })
    sections.push(terms)
    yield
  }
  const averageSize = sections.flat().length / Math.max(sections.length, 1)
  /** How often each section is asked about with a word, a pair or a whole question. */
  const counts = new Map<string, Map<number, number>>()
  for (const [section, terms] of sections.entries()) {
    for (const term of terms) {
      const bySection = counts.get(term) ?? new Map<number, number>()
      counts.set(term, bySection.set(section, (bySection.get(section) ?? 0) + 1))
    }
  }

  return { findAsked, askedWords }

  function findAsked(words: readonly string[], question: string): number[] {
    const scores = sections.map(() => 0)
    for (const word of new Set([...words, whole(words)])) {
      add(scores, [[word, 1], ...synonymsOf(word)], 1)
    }
    // "In the" alone is no question about anything.
    if (scores.every((score) => score === 0)) return scores
    for (const pair of new Set(wordPairs(question))) add(scores, [[pair, 1]], PAIR_WEIGHT)
    return scores
  }

  function add(scores: number[], variants: Variants, weight: number) {
    const found = new Map<number, number>()
    let total = 0
    for (const [term, worth] of variants) {
      for (const [section, count] of counts.get(term) ?? []) {
        found.set(section, (found.get(section) ?? 0) + worth * count)
        total += worth * count
      }
    }
    for (const [section, count] of found) {
      // Where much is asked, a word is there by chance more easily.
      const share = count / total / (1 + sections[section]!.length / averageSize / 2)
      scores[section]! += weight * Math.log(1 + sections.length * share)
    }
  }
}

/** "What is a block" and "Blocks" ask the same. */
function whole(words: readonly string[]): string {
  return `=${words.join(' ')}`
}

function synonymsOf(word: string): Variants {
  const groups = SYNONYMS.filter((group) => group.has(word))
  const others = new Set(groups.flatMap((group) => [...group]))
  others.delete(word)
  return Array.from(others, (other) => [other, SYNONYM_WEIGHT])
}

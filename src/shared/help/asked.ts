/**
 * Finds the sections that people have asked about in such words. Who reads no guides doesn't know what
 * they call a thing: so each section keeps such questions, and a new one is compared with them.
 */

import type { HelpSearchEntry } from './entries.ts'
import { PEOPLES_WORDS, SYNONYM_GROUPS } from './synonyms.ts'
import { questionTokens, stems } from './words.ts'

const SYNONYM_WEIGHT = 0.6
const SYNONYMS = [...SYNONYM_GROUPS, ...PEOPLES_WORDS].map(stems)

/** A word of a question, with what it is worth to find it, or another for it. */
type Word = { weight: number; variants: (readonly [term: string, worth: number])[] }

/** Gives how well the questions of each section go with a new one; nothing for those that don't. */
export function createAskedIndex(entries: readonly HelpSearchEntry[]) {
  const sections = entries.map((entry) => {
    const questions = (entry.asked ?? []).map((question) => new Set(questionTokens(question)))
    const terms = new Set(questions.flatMap((terms) => [...terms]))
    return { entry, terms, questions: questions.filter(({ size }) => size > 0) }
  })
  const frequencies = new Map<string, number>()
  for (const { terms } of sections) {
    for (const term of terms) frequencies.set(term, (frequencies.get(term) ?? 0) + 1)
  }
  /** A word that many sections are asked about with tells little. */
  const weightOf = (term: string) =>
    Math.log(1 + entries.length / ((frequencies.get(term) ?? 0) + 1))
  const lengths = new Map(
    sections.flatMap(({ questions }) =>
      questions.map((terms) => [terms, Math.hypot(...[...terms].map(weightOf))]),
    ),
  )

  function readWord(term: string): Word {
    const known = [[term, 1] as const, ...synonymsOf(term)].filter(([it]) => frequencies.has(it))
    return {
      weight: weightOf(known[0]?.[0] ?? term),
      variants: known.map(([it, share]) => [it, share * weightOf(it)]),
    }
  }

  return (asked: readonly string[]): ReadonlyMap<HelpSearchEntry, number> => {
    const words = [...new Set(asked)].map(readWord)
    const found = new Map<HelpSearchEntry, number>()
    for (const { entry, terms, questions } of sections) {
      const known = sum(words, (word) => worthIn(terms, word))
      if (known === 0) continue
      const alike = questions.map(
        (terms) => sum(words, (word) => word.weight * worthIn(terms, word)) / lengths.get(terms)!,
      )
      found.set(entry, known + Math.max(...alike))
    }
    return found
  }
}

function synonymsOf(term: string): (readonly [string, number])[] {
  const groups = SYNONYMS.filter((group) => group.has(term))
  const others = new Set(groups.flatMap((group) => [...group]))
  others.delete(term)
  return Array.from(others, (other) => [other, SYNONYM_WEIGHT])
}

/** What the best of a word's variants is worth among these. */
function worthIn(terms: ReadonlySet<string>, { variants }: Word): number {
  let best = 0
  for (const [term, worth] of variants) if (worth > best && terms.has(term)) best = worth
  return best
}

function sum(words: readonly Word[], value: (word: Word) => number): number {
  return words.reduce((total, word) => total + value(word), 0)
}

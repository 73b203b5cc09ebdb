/*
 * Splits the plain text of a section into sentences and picks the one that shares the most stems
 * with the question.
 */
import { cutText } from '../cutText.ts'
import { plainHelpText } from './plainHelpText.ts'
import { helpSearchTokens } from './words.ts'

const LONGEST = 160

/** The sentence of a section that says most about a question. */
export function helpSnippet(markdown: string, query: string): string {
  const asked = new Set(helpSearchTokens(query))
  const hits = (sentence: string) =>
    helpSearchTokens(sentence).filter((term) => asked.has(term)).length
  const sentences = plainHelpText(markdown).split(/(?<=[.!?])\s+/)
  const [first, ...others] = sentences.map((text) => ({ text, hits: hits(text) }))
  // Only strictly more hits win, so on a tie, or when nothing matches, the earlier sentence stays.
  const best = others.reduce((best, other) => (other.hits > best.hits ? other : best), first)
  if (best.text.length <= LONGEST) return best.text
  return `${cutText(best.text, LONGEST - 1).trimEnd()}…`
}

import { cutText } from '../cutText.ts'
import { plainHelpText } from './plainHelpText.ts'
import { helpSearchTokens } from './words.ts'

/** The sentence of a section that says most about a question. */
export function helpSnippet(markdown: string, query: string, length = 160): string {
  const asked = new Set(helpSearchTokens(query))
  const hits = (sentence: string) =>
    helpSearchTokens(sentence).filter((term) => asked.has(term)).length
  const sentences = plainHelpText(markdown).split(/(?<=[.!?])\s+/)
  const [first, ...others] = sentences.map((text) => ({ text, hits: hits(text) }))
  const best = others.reduce((best, other) => (other.hits > best.hits ? other : best), first)
  if (best.text.length <= length) return best.text
  return `${cutText(best.text, length - 1).trimEnd()}…`
}

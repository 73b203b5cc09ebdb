import { estimateTokens } from '../../../shared/ai/limits.ts'
import { counted } from '../../../shared/text/counted.ts'

interface TextStats {
  lines: number
  words: number
  characters: number
  estimatedTokens: number
}

function computeTextStats(text: string): TextStats {
  const trimmed = text.trim()
  const pieces = (separator: RegExp) => (trimmed === '' ? 0 : trimmed.split(separator).length)
  return {
    // A blank line only parts two paragraphs: nobody would count it.
    lines: pieces(/\n+/),
    words: pieces(/\s+/),
    characters: text.length,
    estimatedTokens: estimateTokens(text),
  }
}

/** The line that stands under every text, with the item's own limit if it has one. */
export function textStatsLine(text: string, limit: number | null = null): string {
  const { lines, words, characters, estimatedTokens } = computeTextStats(text)
  const room = limit === null ? '' : ` / ${limit.toLocaleString()}`
  return [
    counted(lines, 'line'),
    counted(words, 'word'),
    `${characters}${room} ${characters === 1 ? 'character' : 'characters'}`,
    `~${estimatedTokens} tokens (estimated)`,
  ].join(' · ')
}

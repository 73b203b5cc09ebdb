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
    words: pieces(/\s+/) + wordsWithoutSpaces(text),
    characters: text.length,
    estimatedTokens: estimateTokens(text),
  }
}

/** Japanese, Chinese, Thai and their neighbours put no spaces between words. */
const UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u
const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' })

/** Of each line of the last text: with a key press, only one is new. */
let lastCounts: ReadonlyMap<string, number> = new Map()

/** How many more words a text has than pieces between its spaces. */
function wordsWithoutSpaces(text: string): number {
  if (!UNSPACED.test(text)) return 0
  const counts = new Map<string, number>()
  let more = 0
  for (const line of text.split('\n')) {
    const count = counts.get(line) ?? lastCounts.get(line) ?? countUnspaced(line)
    counts.set(line, count)
    more += count
  }
  lastCounts = counts
  return more
}

function countUnspaced(line: string): number {
  const pieces = line.split(/\s+/).filter((piece) => UNSPACED.test(piece))
  const wordsOf = (piece: string) =>
    Array.from(segmenter.segment(piece)).filter(({ isWordLike }) => isWordLike)
  return pieces.reduce((more, piece) => more + Math.max(wordsOf(piece).length - 1, 0), 0)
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

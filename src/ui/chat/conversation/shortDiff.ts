import { cutText } from '../../../shared/cutText.ts'
import type { DiffLine } from '../../assist/rewrite/lineDiff.ts'

const MAX_CHANGED_LINES = 8
const MAX_LINE_CHARS = 240

/** The first changed lines, each between its neighbours. `isWhole`: whether nothing is left out. */
export function shortDiff(lines: readonly DiffLine[]): { lines: DiffLine[]; isWhole: boolean } {
  const short: DiffLine[] = []
  let isWhole = true
  let changed = 0
  let last = -1
  for (const [at, { kind, text }] of lines.entries()) {
    const isNearChange = lines.slice(Math.max(0, at - 1), at + 2).some(isChanged)
    if (!isNearChange || changed >= MAX_CHANGED_LINES) {
      isWhole = false
      continue
    }
    if (at > last + 1) short.push(GAP)
    last = at
    if (kind !== 'same') changed += 1
    if (text.length > MAX_LINE_CHARS) isWhole = false
    short.push({ kind, text: shortened(text) })
  }
  if (last < lines.length - 1) short.push(GAP)
  return { lines: short, isWhole }
}

const GAP: DiffLine = { kind: 'same', text: '…' }

const isChanged = ({ kind }: DiffLine) => kind !== 'same'

function shortened(text: string): string {
  return text.length > MAX_LINE_CHARS ? `${cutText(text, MAX_LINE_CHARS)}…` : text
}

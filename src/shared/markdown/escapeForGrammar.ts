// Backslashes for the characters of a typed text that the text grammar would read as more
// than text. All others stay as they are.

import { SEPARATOR } from './lineKinds.ts'
import { ASCII_PUNCTUATION, textGrammar } from './textGrammar.ts'

const BULLET_AT_LINE_START = /^ {0,3}[-+*](?=[ \t]|$)/
const ORDERED_AT_LINE_START = /^ {0,3}\d{1,9}[.)](?=[ \t]|$)/
const ENTITY_AT = /&(?:#x[a-f0-9]{1,6}|#\d{1,7}|[a-z][a-z0-9]{1,31});/iy

/** Escapes a text that stands between the characters `before` and `after`, each "" for none. */
export function escapeTextForGrammar(
  text: string,
  atLineStart: boolean,
  before: string,
  after: string,
): string {
  const lines = text.split('\n')
  return lines
    .map((line, index) => {
      const isFirst = index === 0
      const isLast = index === lines.length - 1
      const positions = escapePositions(
        line,
        atLineStart || !isFirst,
        isFirst ? before : '\n',
        isLast ? after : '\n',
      )
      return positions.size === 0 ? line : insertBackslashes(line, positions)
    })
    .join('\n')
}

function startsWithEntity(text: string): boolean {
  ENTITY_AT.lastIndex = 0
  const reference = ENTITY_AT.exec(text)?.[0]
  return (
    reference !== undefined &&
    textGrammar.parseInline(reference, {})[0].children![0].content !== reference
  )
}

function escapePositions(
  line: string,
  atLineStart: boolean,
  before: string,
  after: string,
): Set<number> {
  const positions = new Set<number>()
  const endsLine = after === '' || after === '\n'

  if (atLineStart && !(endsLine && SEPARATOR.test(line))) {
    const marker = (BULLET_AT_LINE_START.exec(line) ?? ORDERED_AT_LINE_START.exec(line))?.[0]
    if (marker && (marker.length < line.length || endsLine)) positions.add(marker.length - 1)
  }
  for (const { index, 0: sign } of line.matchAll(/\\|&|\*+|_+/g)) {
    if (sign === '\\') {
      const next = line[index + 1] ?? after
      if (next === '\n' || ASCII_PUNCTUATION.test(next)) positions.add(index)
      // With its backslash escaped, it would begin code.
      if (line[index + 1] === '`') positions.add(index + 1)
    } else if (sign === '&') {
      if (startsWithEntity(line.slice(index, index + 34))) positions.add(index)
    } else if (isDelimiter(line, index, sign, before, after)) {
      for (let offset = 0; offset < sign.length; offset += 1) positions.add(index + offset)
    }
  }
  return positions
}

/** Whether a row of stars or underscores can begin or end bold or italic text. */
function isDelimiter(line: string, index: number, row: string, before: string, after: string) {
  // The writer's own signs beside it would become part of the row.
  const touchesWritten =
    (index === 0 && before === row[0]) || (index + row.length === line.length && after === row[0])
  if (touchesWritten) return true
  // Only the characters beside it count. A line may be a whole file, with thousands of such rows.
  const end = index + row.length
  const left = (before + line.slice(Math.max(index - 2, 0), index)).slice(-2)
  const right = line.slice(end, end + 2) + after
  const State = textGrammar.inline.State
  const state = new State(left + row + right, textGrammar, {}, [])
  const { can_open, can_close } = state.scanDelims(left.length, row[0] === '*')
  return can_open || can_close
}

function insertBackslashes(line: string, positions: Set<number>): string {
  return Array.from(line.split(''), (character, index) =>
    positions.has(index) ? `\\${character}` : character,
  ).join('')
}

// Where a table ends, and the bars in it that part no cells: what they cut off would be gone.

import type { StateBlock } from 'markdown-it'
import { seal } from '../../shared/markdown/sealedText.ts'
import { lineText } from '../../shared/markdown/textGrammar.ts'

/** `silent` asks only whether such a block begins there. */
export type ReadBlock = (state: StateBlock, line: number, end: number, silent: boolean) => boolean

/** Stands for such a bar while the rows are cut. */
const BAR = '\uFDD3'

export const readTables =
  (read: ReadBlock): ReadBlock =>
  (state, line, end, silent) => {
    const hasBar = (line: number) => line < end && lineText(state, line).includes('|')
    const startsAt = (line: number) => hasBar(line + 1) && read(state, line, end, true)
    if (silent || !startsAt(line)) return startsAt(line)
    // Text right below it is no part of it, and neither is another table.
    let last = line + 2
    while (hasBar(last) && !startsAt(last)) last += 1
    const columns = lineText(state, line + 1).match(/-+/g)!.length
    const { src, bMarks, eMarks, tokens } = state
    const [start, stop] = [bMarks[line + 2], eMarks[last - 1]]
    const rows = src.slice(start, stop).split('\n')
    const whole = rows.map((row) => withWholeCells(row, columns)).join('\n')
    if (last > line + 2) state.src = src.slice(0, start) + whole + src.slice(stop)
    const first = tokens.length
    const isRead = read(state, line, last, false)
    state.src = src
    for (const token of tokens.slice(first)) {
      token.content = token.content.replaceAll(BAR, seal('|'))
      // A cell has no other way to begin a new line, and models write it so.
      if (!state.md.options.html) token.content = token.content.replace(/<br *\/?>/gi, '\n')
    }
    return isRead
  }

/** Bars in code, and those behind the last column. */
function withWholeCells(row: string, columns: number): string {
  const first = row.search(/[^\s>]/)
  const last = row.trimEnd().length - 1
  let cells = 1
  return row.replace(/(`+)(?!`)[^`]*\1|\\\\\||\\.|\|/g, (found, _, index) => {
    if (found[0] === '`') return found.replace(/(?<!\\)\|/g, BAR)
    if (found === '\\\\|') return found // the parser takes it for text as well
    if (found !== '|' || index === first || index === last) return found
    cells += 1
    return cells > columns ? BAR : found
  })
}

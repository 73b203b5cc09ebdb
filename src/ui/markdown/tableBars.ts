// Bars that stand in a table and part no cells. The renderer would drop what they cut off.

import { findFences } from '../../shared/markdown/fences.ts'
import { isTableRow, tableColumns } from '../../shared/markdown/lineKinds.ts'
import { seal } from '../../shared/markdown/sealedText.ts'

/** Seals them outside of code. A fence that isn't closed is taken as `unclosed` gives it. */
export function sealBars(text: string, unclosed = (fence: string) => fence): string {
  let whole = ''
  let position = 0
  for (const { start, end, isClosed } of findFences(text, linesInLists)) {
    const code = text.slice(start, end)
    whole += sealBarsInText(text.slice(position, start))
    whole += isClosed ? code : unclosed(code)
    position = end
  }
  return whole + sealBarsInText(text.slice(position))
}

/** A fence may begin right behind the marker of a list's entry. */
function linesInLists(text: string): string[] {
  return text.replace(/^ *(?:(?:[-+*]|\d{1,9}[.)]) +)+(?=```|~~~)/gm, '').split('\n')
}

/** A cell has no other way to begin a new line, and models write it so. */
const CELL_BREAK = new RegExp(`(\`+)[^\`]*\\1|${seal('<')}br *\\/?>`, 'gi')

/** Typed behind a backslash, or more than there are. */
function sealBarsInText(markdown: string): string {
  if (!markdown.includes('|')) return markdown
  let columns = 0
  const lines = markdown.split('\n')
  return lines
    .map((line, index) => {
      const begun = tableColumns(line, lines[index + 1] ?? '')
      if (begun > 0 || !isTableRow(line)) columns = begun
      if (columns === 0) return line
      return sealRowBars(line, begun > 0 ? Number.POSITIVE_INFINITY : columns).replace(
        CELL_BREAK,
        (found) => (found.startsWith('`') ? found : seal('\n')),
      )
    })
    .join('\n')
}

function sealRowBars(row: string, columns: number): string {
  const first = row.search(/[^\s>]/)
  const last = row.trimEnd().length - 1
  let cells = 1
  return row.replace(/\\\\\||\\.|\|/g, (found, index) => {
    if (found === '\\\\|') return seal('|')
    if (found !== '|' || index === first || index === last) return found
    cells += 1
    return cells > columns ? seal(found) : found
  })
}

// Where a table ends, and the bars in it that part no cells: the renderer would drop what they cut off.

import { isTableRow, tableColumns } from '../../shared/markdown/lineKinds.ts'
import { seal, unseal } from '../../shared/markdown/sealedText.ts'

/** Seals these bars. */
export function sealBars(markdown: string): string {
  if (!markdown.includes('|')) return markdown
  let columns = 0
  const lines = markdown.split('\n')
  return lines
    .map((line, index) => {
      const begun = tableColumns(line, lines[index + 1] ?? '')
      if (begun > 0 || !isTableRow(line)) columns = begun
      return columns > 0 ? sealRow(line, begun > 0 ? Number.POSITIVE_INFINITY : columns) : line
    })
    .join('\n')
}

const CODE_OR_SIGN = new RegExp(
  `(\`+)(?!\`)[^\`]*\\1|${seal('<')}br *\\/?>|\\\\{2}\\||\\\\.|\\|`,
  'gi',
)

/** Bars in code, typed behind a backslash, or more than there are columns. */
function sealRow(row: string, columns: number): string {
  const first = row.search(/[^\s>]/)
  const last = row.trimEnd().length - 1
  // Most rows have no others.
  const bars = row.split('|').length - 1 - Number(row[first] === '|') - Number(row[last] === '|')
  if (bars < columns && !/[`\\\uFDE0]/.test(row)) return row
  let cells = 1
  return row.replace(CODE_OR_SIGN, (found, _, index) => {
    if (found.startsWith('`')) return found.replace(/\\?\|/g, seal('|'))
    // A cell has no other way to begin a new line, and models write it so.
    if (/br *\/?>$/i.test(found)) return seal('\n')
    if (found === '\\\\|') return seal('|')
    if (found !== '|' || index === first || index === last) return found
    cells += 1
    return cells > columns ? seal(found) : found
  })
}

/** Where a table ends that the source begins with: before text, or before another table. */
export function tableEnd(source: string): number | undefined {
  const lineAt = (start: number) => {
    const end = source.indexOf('\n', start)
    return source.slice(start, end < 0 ? undefined : end)
  }
  const beginsAt = (start: number) => {
    const header = lineAt(start)
    return tableColumns(header, lineAt(start + header.length + 1)) > 0
  }
  if (!beginsAt(0)) return undefined
  let end = lineAt(0).length + 1
  do end += lineAt(end).length + 1
  while (end < source.length && isTableRow(unseal(lineAt(end))) && !beginsAt(end))
  return end
}

import { renderedBlocks, type Span } from '../../../shared/markdown/verbatim.ts'

interface RowsInTable {
  /** The line below a table's first row, which the others don't have. */
  border: Span
  /** Whether a line break parts them from the row above or below. */
  isBehindRow: boolean
  isBeforeRow: boolean
}

/** With single dashes alone, it may be a row of cells without anything. */
const BORDER = /\n *\|?(?: *(?:-{3,}:?|:-+:?|-+:) *\|)+[-: ]*$/m

/** How pasted rows go on with the table that they are pasted into; null where they don't. */
export function rowsInTable(pasted: string, above: string, below: string): RowsInTable | null {
  const paragraph = above.split(/\n[ \t]*\n/).at(-1)!
  const { table, end } = renderedBlocks(paragraph.replace(/\n?$/, '\n|')).at(-1)!
  if (table === end || !/^\n?\|/.test(pasted) || pasted.includes('\n\n')) return null
  const { index, 0: border } = BORDER.exec(pasted) ?? { index: 0, 0: '' }
  return {
    border: { start: index, end: index + border.length },
    isBehindRow: above.endsWith('|') && pasted.startsWith('|'),
    isBeforeRow: below.startsWith('|') && pasted.endsWith('|'),
  }
}

/** The same for a document. */
export function continueRows(pasted: string, above: string, below: string): string {
  const rows = rowsInTable(pasted, above, below)
  if (!rows) return pasted
  const { border, isBehindRow, isBeforeRow } = rows
  const written = pasted.slice(0, border.start) + pasted.slice(border.end)
  return `${isBehindRow ? '\n' : ''}${written}${isBeforeRow ? '\n' : ''}`
}

type Search<Row> = (rows: readonly Row[], query: string) => readonly Row[]

/**
 * Looks for a text in rows. What one more letter finds is among what was found before it, so that
 * typing on gets quicker with each letter.
 */
export function createSearch<Row>(matches: (row: Row, query: string) => boolean): Search<Row> {
  let last: { rows?: readonly Row[]; query: string; found: readonly Row[] } = {
    query: '',
    found: [],
  }
  return (rows, query) => {
    if (query.trim() === '') return rows
    const goesOn = rows === last.rows && query.startsWith(last.query)
    const found = (goesOn ? last.found : rows).filter((row) => matches(row, query))
    last = { rows, query, found }
    return found
  }
}

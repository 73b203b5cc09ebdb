import { normalizeQuery } from '../../../shared/text/search.ts'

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
    // With an accent that is typed behind its letter, a query doesn't go on: it is another one.
    const wanted = normalizeQuery(query)
    if (wanted === '') return rows
    const goesOn = rows === last.rows && wanted.startsWith(last.query)
    const found = (goesOn ? last.found : rows).filter((row) => matches(row, query))
    last = { rows, query: wanted, found }
    return found
  }
}

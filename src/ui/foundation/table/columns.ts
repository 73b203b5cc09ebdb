import { cachedPer } from '../longLists/cachedPer.ts'
import { createSort } from '../longLists/createSort.ts'
import { compareText } from '../textOrder.ts'

/** What a column is to its table, whatever the rows are. */
export interface Column<Row> {
  label: string
  /** What a row shows in it, or says more fully; its filter chooses among these texts. */
  textOf: (row: Row) => string
  sortOf: (row: Row) => string | number
  /**
   * For dates, counts and marks: they sort by their value, and the filter lists them in that order.
   * All else sorts as the person's language has it.
   */
  isOrdered?: boolean
  /** What is equal reads from A to Z by this text, whatever the direction. */
  tieOf?: (row: Row) => string
}

export type Columns<Row, Key extends string> = Readonly<Record<Key, Column<Row>>>

export type SortDirection = 'asc' | 'desc'

type Sorting<Row> = Pick<Column<Row>, 'sortOf' | 'tieOf' | 'isOrdered'>

/** A new list. Descending is the exact reverse, also of what is equal, but for columns with `tieOf`. */
export function sortRows<Row>(
  rows: readonly Row[],
  column: Sorting<Row>,
  direction: SortDirection,
): Row[] {
  return createColumnSort(column, direction)(rows)
}

/** For a long list that is sorted again with each change. */
export function createColumnSort<Row>(
  { sortOf, tieOf, isOrdered }: Sorting<Row>,
  direction: SortDirection,
): (rows: readonly Row[]) => Row[] {
  const sign = tieOf && direction === 'desc' ? -1 : 1
  const sort = createSort({
    keyOf: (row: Row) => ({ value: sortOf(row), tie: tieOf?.(row) ?? '' }),
    compare: (a, b) => (isOrdered ? 0 : compareText(String(a.value), String(b.value))),
    compareQuickly: (a, b) => sign * compareValues(a.value, b.value) || compareText(a.tie, b.tie),
  })
  return (rows) => (direction === 'desc' && !tieOf ? sort(rows).reverse() : sort(rows))
}

/** The same for whoever comes back to a list: it is sorted once for each column and direction. */
export function sortOnce<Row>(
  rows: readonly Row[],
  column: Sorting<Row>,
  direction: SortDirection,
): readonly Row[] {
  return sortsOf(column)[direction](rows as readonly never[])
}

const sortsOf = cachedPer((column: Sorting<never>) => ({
  asc: cachedPer(createColumnSort(column, 'asc')),
  desc: cachedPer(createColumnSort(column, 'desc')),
}))

/** The chosen texts of each column that is filtered. */
export type ColumnFilters<Key extends string> = ReadonlyMap<Key, ReadonlySet<string>>

/** An empty choice lets everything through. */
export function matchesColumnFilters<Row, Key extends string>(
  row: Row,
  filters: ColumnFilters<Key>,
  columns: Columns<Row, Key>,
): boolean {
  for (const [key, chosen] of filters) {
    if (chosen.size > 0 && !chosen.has(filterValueOf(row, columns[key]))) return false
  }
  return true
}

/**
 * The values that a column's filter offers: those that the other columns' filters leave. Its own
 * filter doesn't count, or nobody could take back what it excludes.
 */
export function offeredColumnValues<Row, Key extends string>(
  rows: readonly Row[],
  key: Key,
  filters: ColumnFilters<Key>,
  columns: Columns<Row, Key>,
): string[] {
  const others = new Map(filters)
  others.delete(key)
  return distinctColumnValues(
    rows.filter((row) => matchesColumnFilters(row, others, columns)),
    columns[key],
  )
}

/** Each text once: ordered ones by the smallest that shows it, the others by the alphabet, blanks last. */
export function distinctColumnValues<Row>(rows: readonly Row[], column: Column<Row>): string[] {
  const { sortOf, isOrdered } = column
  if (isOrdered) {
    const smallest = new Map<string, string | number>()
    for (const row of rows) {
      const text = filterValueOf(row, column)
      const value = sortOf(row)
      const known = smallest.get(text)
      if (known === undefined || value < known) smallest.set(text, value)
    }
    return [...smallest].sort(([, a], [, b]) => compareValues(a, b)).map(([text]) => text)
  }
  const values = new Set(rows.map((row) => filterValueOf(row, column)))
  const hasBlanks = values.delete('')
  const sorted = [...values].sort().sort(compareText)
  return hasBlanks ? [...sorted, ''] : sorted
}

/** Accents can be written in two ways that look the same; they are one value. */
function filterValueOf<Row>(row: Row, { textOf }: Column<Row>): string {
  return textOf(row).normalize('NFC')
}

/** Texts by their code units. */
function compareValues(a: string | number, b: string | number): number {
  return a < b ? -1 : a > b ? 1 : 0
}

import type { DatabaseSync } from 'node:sqlite'
import { assertAwaited } from './awaitedRead.ts'
import type { Row } from './records.ts'

/** Enough for queries that go with each slice to cost little, and no more texts in memory. */
const SLICE_ROWS = 500

type Selection = {
  table: 'blocks' | 'prompts' | 'folders' | 'variables'
  /** None may need the name of the table before it. */
  columns: string
  where: string
  params: readonly string[]
  order: string
}

/**
 * Reads many rows in their order, a slice at a time. SQLite sorts only their numbers: with the
 * texts in the same query, it would copy each of them through its sorter.
 */
export function* rowSlices(
  db: DatabaseSync,
  { table, columns, where, params, order }: Selection,
): Generator<Row[]> {
  // As one text: thousands of numbers cost much less to read than as many rows.
  const found = db
    .prepare(`
      SELECT json_group_array(number) AS numbers FROM (
        SELECT rowid AS number FROM ${table} WHERE ${where} ORDER BY ${order}, rowid)`)
    .get(...params)
  const numbers: number[] = JSON.parse(String(found?.numbers))
  const read = db.prepare(`
    SELECT ${columns} FROM (SELECT value AS number FROM json_each(?)) AS wanted
    CROSS JOIN ${table} ON ${table}.rowid = number`)
  for (let start = 0; start < numbers.length; start += SLICE_ROWS) {
    assertAwaited()
    yield read.all(JSON.stringify(numbers.slice(start, start + SLICE_ROWS)))
  }
}

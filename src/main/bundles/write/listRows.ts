import type { DatabaseSync } from 'node:sqlite'
import type { Row } from '../../storage/records.ts'
import type { Pacer } from '../json/Pacer.ts'
import type { BundleKind } from '../kinds/kind.ts'

const ROWS_PER_FETCH = 256

/** One list's rows in their order. Only their numbers are sorted, never the texts. */
export async function* listRows(
  db: DatabaseSync,
  { table, ids }: BundleKind,
  libraryId: string,
  pace: Pacer,
): AsyncGenerator<Row> {
  const found = db
    .prepare(`SELECT json_group_array(number) AS numbers FROM (${ids})`)
    .get({ library: libraryId })
  const numbers: number[] = JSON.parse(String(found?.numbers))
  await pace.step()
  const read = db.prepare(`
    SELECT ${table}.* FROM json_each(?) AS wanted
    CROSS JOIN ${table} ON ${table}.rowid = wanted.value ORDER BY wanted.key`)
  for (let start = 0; start < numbers.length; start += ROWS_PER_FETCH) {
    yield* read.all(JSON.stringify(numbers.slice(start, start + ROWS_PER_FETCH)))
  }
}

import type { FirstItems, FirstItemsOrder, ListedBlock } from '../../../shared/items.ts'
import { getDb } from '../../storage/database.ts'
import { visibleScope } from '../../storage/libraries.ts'
import { BLOCK_ITEM_COLUMNS, rowToBlock } from '../../storage/records.ts'
import { withBlockLibraryFields } from '../libraryFields.ts'
import { blockList } from './lists.ts'

const COLUMNS = { name: 'name', createdAt: 'created_at', updatedAt: 'updated_at' } as const

/**
 * The beginning of the list of blocks in the order in which the window shows it, for its start. Indexes
 * hold these columns, so that only the texts of the few blocks that are asked for are read.
 */
export function firstBlocks({ by, descending, count }: FirstItemsOrder): FirstItems<ListedBlock> {
  const db = getDb()
  const isName = by === 'name'
  const ofLibrary = `FROM blocks WHERE ${blockList(false).where} AND workspace_id = ?`
  // As one text: thousands of names cost much less to read than as many rows.
  const read = db.prepare(`
    SELECT json_group_array(json_array(number, value)) AS listed FROM (
      SELECT rowid AS number, ${COLUMNS[by]} AS value ${ofLibrary}
      ORDER BY value ${descending ? 'DESC' : ''} LIMIT ?)`)
  const libraries = visibleScope()
  // SQLite doesn't know the alphabet of a language, so of names it can't tell the first.
  const listed = libraries.flatMap((id): Listed[] =>
    JSON.parse(String(read.get(id, isName ? -1 : count)?.listed)),
  )
  const first = firstOf(listed, count, isName ? compareNames : compareTimes, descending)
  const rows = db
    .prepare(`
      SELECT ${BLOCK_ITEM_COLUMNS}, content, updated_by, updated_via
      FROM (SELECT value AS number FROM json_each(?)) AS wanted
      CROSS JOIN blocks ON blocks.rowid = number`)
    .all(JSON.stringify(first.map(([number]) => number)))
  const counted = db.prepare(`SELECT count(*) AS total ${ofLibrary}`)
  const total = libraries.reduce((sum, id) => sum + Number(counted.get(id)?.total), 0)
  return { items: withBlockLibraryFields(rows.map(rowToBlock), rows), total }
}

type Listed = readonly [number: number, value: string]
type Order = (a: Listed, b: Listed) => number

const compareNames: Order = ([, a], [, b]) => a.toLowerCase().localeCompare(b.toLowerCase())
const compareTimes: Order = ([, a], [, b]) => (a < b ? -1 : a > b ? 1 : 0)

/** Looks at each once, where sorting all of them would take ten times as long. */
function firstOf(listed: readonly Listed[], count: number, order: Order, descending: boolean) {
  const compare: Order = (a, b) => (descending ? -1 : 1) * (order(a, b) || a[0] - b[0])
  const first: Listed[] = []
  for (const item of listed) {
    const last = first.at(-1)
    if (first.length === count && last && compare(item, last) >= 0) continue
    const place = first.findIndex((other) => compare(item, other) < 0)
    first.splice(place === -1 ? first.length : place, 0, item)
    first.length = Math.min(first.length, count)
  }
  return first
}

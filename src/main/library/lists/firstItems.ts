import type { FirstItems, FirstItemsOrder } from '../../../shared/items.ts'
import { getDb } from '../../storage/database.ts'
import { visibleScope } from '../../storage/libraries.ts'
import type { List } from './lists.ts'

/** Equal marks stand from A to Z in either direction, as the window has it. */
const ORDERS = {
  name: { value: 'name', compare: compareTexts },
  type: { value: 'type', compare: compareTexts },
  favorite: { value: 'favorite', compare: compareValues, areMarks: true },
  rating: { value: 'coalesce(rating, -1)', compare: compareValues, areMarks: true },
  createdAt: { value: 'created_at', compare: compareValues, areTimes: true },
  updatedAt: { value: 'updated_at', compare: compareValues, areTimes: true },
} as const satisfies Record<FirstItemsOrder['by'], object>

/**
 * The beginning of a list in the order in which the window shows it, for its start. Indexes hold
 * these columns, so that only the texts of the few items that are asked for are read.
 */
export function firstItems<Item>(
  { table, columns, where, toItems }: List<Item>,
  { by, descending, count }: FirstItemsOrder,
): FirstItems<Item> {
  const db = getDb()
  const order = ORDERS[by]
  const ofLibrary = `FROM ${table} WHERE ${where} AND workspace_id = ?`
  // As one text: thousands of names cost much less to read than as many rows.
  const read = db.prepare(`
    SELECT json_group_array(json_array(number, value, name)) AS listed FROM (
      SELECT rowid AS number, ${order.value} AS value, name ${ofLibrary}
      ${'areTimes' in order ? `ORDER BY value ${descending ? 'DESC' : ''} LIMIT ${count}` : ''})`)
  const libraries = visibleScope()
  // SQLite doesn't know the alphabet of a language, so of names it can't tell the first.
  const listed = libraries.flatMap((id): Listed[] => JSON.parse(String(read.get(id)?.listed)))
  const sign = descending ? -1 : 1
  const first = firstOf(listed, count, (a, b) => {
    const difference = sign * order.compare(a[1], b[1])
    return difference || ('areMarks' in order ? compareTexts(a[2], b[2]) : sign * (a[0] - b[0]))
  })
  const rows = db
    .prepare(`
      SELECT ${columns} FROM (SELECT value AS number FROM json_each(?)) AS wanted
      CROSS JOIN ${table} ON ${table}.rowid = number`)
    .all(JSON.stringify(first.map(([number]) => number)))
  const counted = db.prepare(`SELECT count(*) AS total ${ofLibrary}`)
  const total = libraries.reduce((sum, id) => sum + Number(counted.get(id)?.total), 0)
  return { items: toItems(rows), total }
}

type Value = string | number
type Listed = readonly [number: number, value: Value, name: string]

function compareTexts(a: Value, b: Value): number {
  return String(a).toLowerCase().localeCompare(String(b).toLowerCase())
}

function compareValues(a: Value, b: Value): number {
  return a < b ? -1 : a > b ? 1 : 0
}

/** Looks at each once, where sorting all of them would take ten times as long. */
function firstOf(
  listed: readonly Listed[],
  count: number,
  compare: (a: Listed, b: Listed) => number,
) {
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

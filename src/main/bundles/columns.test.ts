import assert from 'node:assert/strict'
import { test } from 'node:test'
import { listAiRuns } from '../library/aiRuns.ts'
import { getDb } from '../storage/database.ts'
import { readText } from '../storage/encryption.ts'
import { openTestLibrary } from '../storage/testLibrary.ts'
import { KINDS, VERSIONS } from '../sync/changes/items/kinds.ts'
import { importBundleReplace } from './import/replace.ts'
import { BUNDLE_KINDS } from './kinds/kinds.ts'
import { parseBundle } from './read/readBundle.ts'
import { exportText, fillLibrary } from './testBundles.ts'

/** Who made a change and how, what this library adds by itself, and what no screen shows any more. */
const STAYS_OUT = `workspace_id updated_by updated_via deleted_at deleted_by author_id via copied
  attachment_path author icon icon_image include_name include_type`.split(/\s+/)

test('every column of an item comes back from a library file, or is known to stay out', async (t) => {
  openTestLibrary(t)
  fillLibrary()
  const tables = BUNDLE_KINDS.map(({ table }) => table)
  for (const { table } of [...Object.values(KINDS), ...Object.values(VERSIONS)]) {
    assert.ok(tables.includes(table), `${table} isn't in any library file`)
  }
  const [run] = listAiRuns(getDb())
  for (const table of ['block_versions', 'prompt_versions']) {
    getDb().exec(
      `UPDATE ${table} SET ai_run_id = '${run!.id}', ai_provider = 'openai', ai_model = 'm'`,
    )
  }
  for (const table of tables) fillEmptyColumns(table)
  const before = new Map(tables.map((table) => [table, rowsOf(table)]))
  await importBundleReplace(parseBundle(await exportText()))

  const lost = tables.flatMap((table) => {
    const former = new Map(before.get(table)!.map((row) => [row.id, row]))
    const isBack = (column: string) =>
      rowsOf(table).some((row) => {
        const value = textOf(row[column])
        return value !== null && value === textOf(former.get(row.id)?.[column])
      })
    return columnsOf(table)
      .filter(({ name }) => !isBack(name))
      .map(({ name }) => `${table}.${name}`)
  })
  assert.deepEqual(lost, [])
})

/** A column that no row of the library uses gets a value: its loss would go unseen. */
function fillEmptyColumns(table: string) {
  for (const { name, type, unused } of columnsOf(table)) {
    const used = getDb().prepare(`SELECT 1 FROM ${table} WHERE ${name} IS NOT ${unused}`).get()
    if (!used) getDb().exec(`UPDATE ${table} SET ${name} = ${type === 'INTEGER' ? 1 : "'used'"}`)
  }
}

function columnsOf(table: string) {
  const columns = getDb().prepare(
    `SELECT name, type, ifnull(dflt_value, 'NULL') AS unused FROM pragma_table_info(?)`,
  )
  const found = columns.all(table) as { name: string; type: string; unused: string }[]
  return found.filter(({ name }) => !STAYS_OUT.includes(name))
}

/** Those that aren't deleted. */
function rowsOf(table: string) {
  const rows = getDb().prepare(`SELECT * FROM ${table}`).all()
  return rows.filter((row) => !row.deleted_at)
}

function textOf(stored: unknown): unknown {
  return typeof stored === 'string' ? readText(stored) : stored
}

import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ACTIVITY_TABLES } from '../storage/schema/activityTables.ts'
import { LIBRARY_TABLES } from '../storage/schema/libraryTables.ts'
import { NAMES, PARTS, PLACES, REMARKS } from './idColumns.ts'

/** Ids of something else than items and folders. */
const OTHERS = /^(workspace|library|device|member|author|conversation|ai_run|db)_id$/

test('every column in which ids of items stand is in one of the lists', () => {
  const listed = [...NAMES, ...REMARKS, ...PARTS, ...PLACES].map((column) => column.join('.'))
  const columns = [...LIBRARY_TABLES, ...ACTIVITY_TABLES].flatMap(({ name: table, columns }) =>
    Object.values(columns)
      .flat()
      .map((column) => ({ table, name: column.split(' ')[0] })),
  )
  const missing = columns
    .filter(({ name }) => /_ids?$/.test(name) && !OTHERS.test(name))
    .map(({ table, name }) => `${table}.${name}`)
    // It only tells the lists on screen what to read again.
    .filter((column) => column !== 'list_changes.entity_id' && !listed.includes(column))
  assert.deepEqual(missing, [])
  const all = columns.map(({ table, name }) => `${table}.${name}`)
  assert.deepEqual(
    listed.filter((column) => !all.includes(column)),
    [],
  )
})

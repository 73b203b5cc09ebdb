import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createVariable, deleteVariable } from '../../library/variables/variables.ts'
import { getDb } from '../../storage/database.ts'
import { openTestFolder, TEAM } from './testFolder.ts'

test('two variables that got one name on two computers are told of until one has gone', async (t) => {
  const { sync } = await openTestFolder(t)
  createVariable({ name: 'company', value: 'Desk' }, TEAM)
  const { id } = createVariable({ name: 'other', value: 'Laptop' }, TEAM)
  assert.deepEqual(await sync(), [])
  getDb().prepare("UPDATE variables SET name = 'Company' WHERE id = ?").run(id)
  assert.deepEqual(await sync(), ['same-name'])
  deleteVariable(id, TEAM)
  assert.deepEqual(await sync(), [])
})

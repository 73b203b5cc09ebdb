import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readVersions } from './useVersionHistory.ts'

test('the history of an item that was deleted meanwhile is no empty one', async () => {
  const gone = { versions: async () => [], get: () => Promise.reject(new Error('Block not found')) }
  await assert.rejects(readVersions('x', gone), /not found/)
  assert.deepEqual(await readVersions('x', { ...gone, get: async () => ({}) }), [])
  assert.deepEqual(await readVersions('x', { ...gone, versions: async () => ['first'] }), ['first'])
})

import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openTestApi } from '../api/testApi.ts'
import { createLibrary, updateLibrary } from '../storage/libraries.ts'
import { createBlock, setBlockArchived } from './blocks/blocks.ts'

test('an AI app hears of the blocks with the same name that it may see', async (t) => {
  const { call } = await openTestApi(t)
  const { id: hidden } = createLibrary({ name: 'Hidden' })
  updateLibrary(hidden, { settings: { aiAppAccess: 'off' } })
  const block = (name: string, libraryId?: string) =>
    createBlock({ type: 'Role', name, content: '' }, libraryId).id
  const [one, two, archived] = [block('Reader'), block('READER'), block('Reader')]
  block('Reader', hidden)
  block('Readers')
  setBlockArchived(archived, true)
  const { body } = await call('mcp', `GET /blocks/${one}/namesakes`)
  assert.deepEqual(body, [{ id: two, name: 'READER' }])
})

import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isPackTag, normalizePackItems } from './packs.ts'

const none = { version: 0, folders: {}, blocks: {}, prompts: {}, variables: {} }
const asJson = (value: unknown) => JSON.parse(JSON.stringify(value))

test('stored records stand over the older list of added packs', () => {
  const stored = {
    legal: { version: 2, blocks: { a: 'x', b: '', c: 4 } },
    sales: { version: 1.5, blocks: [] },
    Bad: {},
    hr: null,
  }
  assert.deepEqual(asJson(normalizePackItems(stored, ['starter', 'legal', 'unknown'])), {
    starter: none,
    legal: { ...none, version: 2, blocks: { a: 'x' } },
    sales: none,
  })
  assert.deepEqual(asJson(normalizePackItems(null, 'starter')), {})
})

test('a pack may be called like a member of every object', () => {
  assert.equal(normalizePackItems({}, []).constructor, undefined)
  const items = normalizePackItems(JSON.parse('{"mine":{"blocks":{"__proto__":"x"}}}'), [])
  assert.equal(JSON.stringify(items.mine?.blocks), '{"__proto__":"x"}')
})

test('isPackTag compares the trimmed name whatever its case', () => {
  assert.equal(isPackTag(' starter PACK '), true)
  assert.equal(isPackTag('starter'), false)
})

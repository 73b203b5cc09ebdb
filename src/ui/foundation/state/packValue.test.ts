import assert from 'node:assert/strict'
import { test } from 'node:test'
import { packValue, unpackValue } from './packValue.ts'

test('values come back from JSON as they were, and what they share stands there once', () => {
  const text = 'Long text. '.repeat(1000)
  const card = { id: 'a', includeName: true }
  const value = {
    draft: { text, limit: 0, none: null, tags: [] },
    began: { text },
    drafts: new Map([['a', { text, isNew: false }]]),
    past: [[card], [card, card]],
    metadata: JSON.parse('{ "__proto__": "x", "constructor": "0" }'),
  }
  const json = JSON.stringify(packValue({ ...value, file: new Blob(['x']), missing: undefined }))
  assert.ok(json.length < text.length + 2000)
  const unpacked = unpackValue(JSON.parse(json)) as typeof value
  assert.deepEqual(unpacked, { ...value, file: null })
  assert.equal(unpacked.past[0]![0], unpacked.past[1]![1])
  assert.equal(unpackValue([]), undefined)
})

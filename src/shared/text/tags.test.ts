import assert from 'node:assert/strict'
import { test } from 'node:test'
import { withTag } from './tags.ts'

for (const [typed, expected] of [
  [' offers ', ['Sales', 'offers']],
  [' sales ', ['Sales']],
  ['Sales', ['Sales']],
  ['a, b', ['Sales', 'a, b']],
  ['  ', ['Sales']],
] as const) {
  test(`adding "${typed}" to Sales`, () => assert.deepEqual(withTag(['Sales'], typed), expected))
}

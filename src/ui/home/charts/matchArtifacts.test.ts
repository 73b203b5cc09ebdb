import assert from 'node:assert/strict'
import { test } from 'node:test'
import { matchArtifacts } from './matchArtifacts.ts'

for (const [text, expected] of [
  [' AB', 'about Abacus cab'],
  ['o', 'old about'],
  ['  ', ''],
] as const) {
  test(`"${text}" finds names that begin with it before the others`, () => {
    const items = ['cab', 'about', 'old', 'Abacus'].map((name) => ({
      key: name,
      name,
      typeLabel: 'Block',
    }))
    const found = matchArtifacts(items, text).map(({ name }) => name)
    assert.equal(found.join(' '), expected)
  })
}

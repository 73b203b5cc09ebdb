import assert from 'node:assert/strict'
import { test } from 'node:test'
import { matchesSearch } from './search.ts'

test('neighbouring fields are searched as one text', () => {
  assert.ok(matchesSearch(' FOO bar ', 'a foo', '', undefined, 'Bar b'))
  assert.ok(matchesSearch('  '))
  assert.ok(!matchesSearch('foo bar', 'bar', 'foo'))
})

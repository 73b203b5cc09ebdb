import assert from 'node:assert/strict'
import { test } from 'node:test'
import { listWords } from './listWords.ts'

test('names are joined as one would say them', () => {
  assert.deepEqual([[], ['Ann'], ['Ann', 'you'], ['Ann', 'Bo', 'you']].map(listWords), [
    '',
    'Ann',
    'Ann and you',
    'Ann, Bo and you',
  ])
})

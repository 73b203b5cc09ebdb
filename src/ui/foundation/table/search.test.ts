import assert from 'node:assert/strict'
import { test } from 'node:test'
import { matchesSearch } from '../../../shared/text/search.ts'
import { createSearch } from './search.ts'

test('each letter costs a look at what is left, and finds all that it should', () => {
  let looks = 0
  const search = createSearch((row: string, query: string) => {
    looks += 1
    return row.includes(query.trim())
  })
  const rows = ['refund', 'refuse', 'answer', 'a refund']
  for (const [query, found, cost] of [
    ['ref', ['refund', 'refuse', 'a refund'], 4],
    ['refun', ['refund', 'a refund'], 3],
    ['ref', ['refund', 'refuse', 'a refund'], 4],
    [' ', rows, 0],
    ['a', ['answer', 'a refund'], 4],
  ] as const) {
    looks = 0
    assert.deepEqual([search(rows, query), looks], [found, cost])
  }
  assert.deepEqual(search(['a', 'ab'], 'ab'), ['ab'], 'in other rows')
})

test('an accent that is typed behind its letter makes another search', () => {
  const search = createSearch((row: string, query: string) => matchesSearch(query, row))
  const rows = ['ガイド']
  assert.deepEqual(search(rows, 'カ'), [])
  assert.deepEqual(search(rows, 'ガ'.normalize('NFD')), rows)
})

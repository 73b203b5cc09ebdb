/*
 * Plays four seeded stories in a single world and fails with the first that fails.
 */
import { test } from 'node:test'
import { proveThefts } from './thefts.ts'

test('whatever a thief presses on a stolen computer, its owner keeps what is theirs', async () => {
  await proveThefts({ thefts: 2, poses: 1, honest: 1, scenes: 1 })
})

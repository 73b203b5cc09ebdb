/*
 * Plays five stories on one computer, then three on two.
 */
import { test } from 'node:test'
import { proveWriters } from './writers.ts'

test('nothing is lost of what people and AI apps write in the same items', async () => {
  await proveWriters(5)
  await proveWriters(3, 1, 2)
})

import { test } from 'node:test'
import { proveWriters } from './writers.ts'

test('what a person, a chat and an AI app write in the same items is all there', () =>
  proveWriters(5, 1))

/*
 * A short run of the list proof: 300 steps, default seed.
 */
import { test } from 'node:test'
import { proveLists } from './lists.ts'

test('after random changes, the lists put together from news are the whole ones', () =>
  proveLists(300))

/*
 * Proves three histories, with the seeds 1 to 3, in one test.
 */
import { test } from 'node:test'
import { proveFolders } from './folders.ts'

test('computers that share libraries through a lagging cloud end with the same ones', () =>
  proveFolders(3))

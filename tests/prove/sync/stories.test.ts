/*
 * Plays one hundred seeded stories, numbered from 1, as one test.
 */
import { test } from 'node:test'
import { proveStories } from './stories.ts'

test('edits that cross each other end alike, in whatever order they arrive', () =>
  proveStories(100))

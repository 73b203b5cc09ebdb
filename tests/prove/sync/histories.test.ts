/*
 * Plays the histories of seeds 1 to 10 in turn.
 */
import { test } from 'node:test'
import { proveHistories } from './histories.ts'

test('computers that change libraries at once end with the same ones', () => proveHistories(10))

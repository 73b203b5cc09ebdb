/*
 * Runs three random lives of a team and one of a single person's computers, from seed 1.
 */
import { test } from 'node:test'
import { proveLives, proveOwnLives } from './lives.ts'

test('whatever happens to a team, who belongs in gets in and has the same', () => proveLives(3))

test('whatever happens to a person’s computers, the personal library is whole on all of them', () =>
  proveOwnLives(1))

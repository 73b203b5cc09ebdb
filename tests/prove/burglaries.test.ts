/*
 * Plays one of the burglaries, chosen by its name.
 */
import { test } from 'node:test'
import { playBurglary } from './burglaries.ts'

test('after a theft, the owner is in everywhere and the thief is out', () =>
  playBurglary('the approving computer'))

/*
 * Plays two of the burglaries, each as a test that passes if no check in `playBurglary` throws.
 */
import { test } from 'node:test'
import { playBurglary } from './burglaries.ts'

for (const burglary of [
  'the approving computer',
  'a laptop, with which the thief let one of theirs into the friend’s library',
] as const) {
  test(`after a theft, the owner is in everywhere and the thief is out: ${burglary}`, () =>
    playBurglary(burglary))
}

/*
 * Runs describeAddPack over a table of count triples and compares the complete message, with one
 * test per row named after the expected text.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { describeAddPack } from './describeAddPack.ts'

/**
 * Turns a triple into the counts object in the order blocks, prompts, variables, so [1, 0, 1]
 * means one block, no prompts and one variable.
 */
const counts = ([blocks, prompts, variables]: readonly number[]) => ({ blocks, prompts, variables })

for (const [added, restored, present, expected] of [
  [[20, 4, 16], [0, 0, 0], [0, 0, 0], 'Pack: Added 20 blocks, 4 prompts and 16 variables.'],
  [
    [1, 0, 1],
    [0, 0, 0],
    [2, 1, 9],
    'Pack: Added 1 block and 1 variable. 2 blocks and 1 prompt were already there.',
  ],
  [[0, 0, 0], [1, 0, 0], [0, 0, 3], 'Pack: Brought back 1 block from the Archive.'],
  [[0, 0, 0], [0, 0, 0], [20, 4, 16], 'Everything in the Pack is already in your library.'],
] as const) {
  test(`describeAddPack: ${expected}`, () => {
    const [version, id, name] = [1, 'pack', 'Pack']
    const pack = { id, name, version, added: counts(added), restored: counts(restored) }
    assert.equal(describeAddPack({ ...pack, present: counts(present) }), expected)
  })
}

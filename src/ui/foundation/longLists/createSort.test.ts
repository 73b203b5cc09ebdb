/*
 * Changes a list at random and compares what `createSort` gives with a full sort after each step.
 * The one sorter is kept throughout, as it builds on its last result.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Random } from '../../../../tests/support/random.ts'
import { createSort } from './createSort.ts'

test('a list that changes again and again is sorted as if it were new', () => {
  const random = new Random(1)
  const row = () => ({ text: random.pick(['b', 'B', 'a', 'A', 'ä']) })
  type Row = ReturnType<typeof row>
  // Case and accents don't count here, so `b` and `B` are equal until `compareQuickly` puts `B`
  // last. `a`, `A` and `ä` stay equal by both, which leaves their order in the list to decide.
  const compare = (a: string, b: string) => a.localeCompare(b, 'en', { sensitivity: 'base' })
  const compareQuickly = (a: string, b: string) => Number(a === 'B') - Number(b === 'B')
  const sort = createSort({ keyOf: ({ text }: Row) => text, compare, compareQuickly })

  let rows: Row[] = []
  for (let step = 0; step < 500; step += 1) {
    const expected = rows.toSorted(
      (a, b) => compare(a.text, b.text) || compareQuickly(a.text, b.text),
    )
    const sorted = sort(rows)
    assert.equal(sorted.length, rows.length)
    // Compares the row objects, not their texts, so that equal rows in the wrong order fail too.
    assert.ok(
      sorted.every((each, index) => each === expected[index]),
      `after ${step} changes`,
    )
    const count = () => Math.floor(random.next() * 4)
    const at = Math.floor(random.next() * (rows.length + 1))
    rows = rows.toSpliced(at, count(), ...Array.from({ length: count() }, row))
  }
})

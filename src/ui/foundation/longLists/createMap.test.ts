/*
 * Changes a list at random places and checks that the map made by `createMap` gives full results
 * while working on few items.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Random } from '../../../../tests/support/random.ts'
import { createMap } from './createMap.ts'

test('of a list that changes again and again, only new items are worked on', () => {
  const random = new Random(1)
  let made = 0
  const double = createMap((item: { value: number }) => {
    made += 1
    return item.value * 2
  })
  let items: { value: number }[] = []
  for (let step = 0; step < 300; step += 1) {
    made = 0
    assert.deepEqual(
      double(items),
      items.map(({ value }) => value * 2),
      `after ${step} changes`,
    )
    // A step puts in at most three new objects. They are told apart by identity, so one with an
    // old value still counts as new.
    assert.ok(made <= 3, `${made} at step ${step}`)
    const count = () => Math.floor(random.next() * 4)
    const at = Math.floor(random.next() * (items.length + 1))
    const added = Array.from({ length: count() }, () => ({ value: count() }))
    items = items.toSpliced(at, count(), ...added)
  }
})

/*
 * Checks quick clicks on a favorite mark, and a click after a failed save.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { toggleFavorite } from './toggleFavorite.ts'

test('each click turns round what the last one asked for, in their order', async () => {
  const item = { key: 'block:a', favorite: false }
  const saved: boolean[] = []
  // Saving true takes a turn longer, so saves that didn't wait for each other would end up out of
  // order.
  const save = async (favorite: boolean) => {
    if (favorite) await turn()
    saved.push(favorite)
  }
  // What shows is still the old mark.
  await Promise.all([1, 2, 3].map(() => toggleFavorite(item, save)))
  assert.deepEqual(saved, [true, false, true])
})

// The failed request is forgotten, so the next click turns round the false that shows and asks for
// true again.
test('after a failure, what shows counts again', async () => {
  const item = { key: 'block:a', favorite: false }
  await assert.rejects(toggleFavorite(item, () => Promise.reject(new Error('read only'))))
  await toggleFavorite(item, async (favorite) => assert.equal(favorite, true))
})

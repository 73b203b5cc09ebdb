import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { ApiError } from './api/request.ts'
import { runBulk } from './runBulk.ts'

test('six items at a time, the next as soon as one is done, whatever fails', async () => {
  const items = Array.from({ length: 14 }, (_, index) => index)
  const ends = new Map<number, (error?: Error) => void>()
  const running = runBulk(
    items,
    (item) =>
      new Promise<void>((resolve, reject) =>
        ends.set(item, (error) => (error ? reject(error) : resolve())),
      ),
  )
  assert.deepEqual([...ends.keys()], [0, 1, 2, 3, 4, 5])
  ends.get(3)?.(new ApiError('You can only read this library.'))
  await turn()
  assert.deepEqual([...ends.keys()], [0, 1, 2, 3, 4, 5, 6])

  for (const item of items) {
    ends.get(item)?.(item === 9 ? new Error('fault') : undefined)
    await turn()
  }
  const { done, failed } = await running
  assert.equal(done.length, 12)
  assert.deepEqual(failed, [
    { item: 3, message: 'You can only read this library.' },
    { item: 9, message: 'That didn’t work.' },
  ])
})

test('nothing to do is done at once', async () => {
  assert.deepEqual(await runBulk([], () => assert.fail()), { done: [], failed: [] })
})

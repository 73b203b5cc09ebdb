/*
 * Checks how calls to a drive queue up, what becomes of them when one doesn't answer, and that
 * work under the same lock doesn't overlap. The timeouts are mocked, so minutes pass at once,
 * while setImmediate stays real and lets waiting promises go on between the steps.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setImmediate as letOthersIn } from 'node:timers/promises'
import { withLock } from './lock.ts'
import { hasHangingCall, Turns } from './turns.ts'

test('calls take turns, and one that hangs fails with all that follow until it comes back', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const turns = new Turns()
  const drive = Promise.withResolvers<string>()
  const events: string[] = []
  const hanging = turns.take(() => drive.promise)
  const next = turns.take(async () => events.push('next'))
  // A turn begins only after a promise has settled. Without this pause, the clock would move
  // before the timer is set.
  await letOthersIn()
  assert.deepEqual(events, [])

  t.mock.timers.tick(2 * 60 * 1000)
  for (const call of [hanging, next]) await assert.rejects(call, { code: 'io' })
  drive.resolve('late')
  await letOthersIn()
  assert.equal(await turns.take(async () => 'there again'), 'there again')
  assert.equal(hasHangingCall(), false)
})

test('a long call that comes forward doesn’t hang', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const turns = new Turns()
  const drive = Promise.withResolvers<string>()
  const listing = turns.take(() => drive.promise)
  await letOthersIn()
  // Three times 90 seconds is far more than the two minutes allowed, but each sign of progress
  // starts them again.
  for (let file = 0; file < 3; file++) {
    t.mock.timers.tick(90 * 1000)
    turns.comesForward()
  }
  drive.resolve('all files')
  assert.equal(await listing, 'all files')
})

test('operations on a library wait for each other, also for one that fails', async () => {
  const events: string[] = []
  const work = (name: string) => async () => {
    events.push(`${name} begins`)
    await letOthersIn()
    events.push(`${name} ends`)
    if (name === 'a') throw new Error('a failed')
    return name
  }
  const results = [withLock('L', work('a')), withLock('L', work('b'))]
  await assert.rejects(results[0], /a failed/)
  assert.equal(await results[1], 'b')
  assert.deepEqual(events, ['a begins', 'a ends', 'b begins', 'b ends'])
})

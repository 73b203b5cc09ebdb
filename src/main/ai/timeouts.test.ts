import assert from 'node:assert/strict'
import { once } from 'node:events'
import { test } from 'node:test'
import { pausableTimeout, TimeoutHold } from './timeouts.ts'

test('a time limit goes on with what was left of it', async (t) => {
  let now = 0
  t.mock.method(performance, 'now', () => now)
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const pass = (ms: number) => {
    now += ms
    t.mock.timers.tick(ms)
  }
  const limit = pausableTimeout(60_000)
  pass(20_000)
  limit.pause()
  limit.pause()
  pass(10_000)
  limit.resume()
  pass(39_999)
  assert.equal(limit.signal.aborted, false)
  pass(1)
  assert.equal(limit.signal.reason.name, 'TimeoutError')
  limit.resume()
})

test('time limits stand still until the last of the held work has ended', async () => {
  const hold = new TimeoutHold()
  const early = pausableTimeout(20)
  hold.attach(early)
  const [first, second] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const work = [hold.during(() => first.promise), hold.during(() => second.promise)]
  const late = pausableTimeout(20)
  hold.attach(late)
  first.reject(new Error('Denied'))
  await assert.rejects(work[0], /Denied/)
  await new Promise((resolve) => setTimeout(resolve, 60))
  assert.deepEqual([early.signal.aborted, late.signal.aborted], [false, false])

  second.resolve()
  const fired = [once(early.signal, 'abort'), once(late.signal, 'abort')]
  const awake = setTimeout(() => {}, 5000) // the limits alone keep no process alive
  await Promise.all([...work.slice(1), ...fired])
  clearTimeout(awake)
})

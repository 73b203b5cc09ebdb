import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Line, unhurried } from './line.ts'

test('a page that makes up events without end is heard some times a second, and at last', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const told: unknown[][] = []
  const { tell } = unhurried({
    tell: (...message: unknown[]) => told.push(message),
  } as unknown as Line)
  for (let n = 1; n <= 1000; n++) tell('focus', n)
  tell('menu', 'another kind')
  assert.equal(told.length, 21)
  t.mock.timers.tick(1000)
  assert.deepEqual(told.slice(20), [
    ['menu', 'another kind'],
    ['focus', 1000],
  ])
  t.mock.timers.tick(1000)
  assert.equal(told.length, 22)
})

import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ListDelta, VersionCountsDelta } from '../../../shared/items.ts'
import {
  applyListDelta,
  applyVersionCountsDelta,
  createListSync,
  ListDeltaError,
  refreshTogether,
} from './listSync.ts'

type Item = { id: string; name?: string }
type Answer = ListDelta<Item> | Error

const whole = (cursor: string, ...ids: string[]): Answer => {
  return { cursor, full: true, items: ids.map((id) => ({ id })) }
}
const nothing = (cursor: string): Answer => ({ cursor, full: false, items: [] })

/** A list whose back end gives these answers, one after the other. */
function listOf(...answers: (Answer | Promise<Answer>)[]) {
  const asked: string[] = []
  const shown: string[] = []
  const list = createListSync<Item[], ListDelta<Item>>({
    async fetch(cursor) {
      asked.push(cursor)
      const answer = await answers.shift()
      if (!answer || answer instanceof Error) throw answer
      return answer
    },
    apply: applyListDelta,
    initial: [],
    onChange: (items) => shown.push(items.map((item) => item.id).join('')),
  })
  return { ...list, asked, shown }
}

test('unchanged items keep their identity; removed, moved and foreign ones', () => {
  const [a, b, c] = [{ id: 'a' }, { id: 'b' }, { id: 'c' }]
  const newB = { id: 'b', name: 'new' }
  const delta = { cursor: '2', full: false, items: [newB, { id: 'x' }], ids: ['c', 'b'] }
  const next = applyListDelta<Item>([a, b, c], delta)
  assert.equal(next[0], c)
  assert.deepEqual(next, [c, newB])
})

test('an answer with nothing new moves the cursor and shows nothing', async () => {
  const list = listOf(whole('1', 'a'), nothing('2'), nothing('3'))
  for (let i = 0; i < 3; i++) await list.refresh()
  assert.deepEqual([list.asked, list.shown], [['', '1', '2'], ['a']])
})

for (const [what, answer] of [
  ['an unknown id', { cursor: '2', full: false, items: [], ids: ['z'] }],
  ['changes without ids', { cursor: '2', full: false, items: [{ id: 'b' }] }],
  ['a failed read', new Error('offline')],
] as const) {
  test(`${what}: the whole list is read in the same load`, async () => {
    const list = listOf(whole('1', 'a'), answer as Answer, whole('2', 'a', 'b'))
    await list.refresh()
    await list.refresh()
    assert.deepEqual(
      [list.asked, list.shown],
      [
        ['', '1', ''],
        ['a', 'ab'],
      ],
    )
  })
}

test('a failed first read is not tried twice, and does not stop the next load', async () => {
  const list = listOf(new Error('offline'), whole('1', 'a'))
  await assert.rejects(list.refresh(), /offline/)
  await list.refresh()
  assert.deepEqual(list.asked, ['', ''])
})

test('after a reset during a load, its answer counts but not its cursor', async () => {
  const slow = Promise.withResolvers<Answer>()
  const list = listOf(slow.promise, whole('2', 'b'))
  const loading = list.refresh()
  while (list.asked.length === 0) await null
  list.reset()
  slow.resolve(whole('1', 'a'))
  await loading
  await list.refresh()
  assert.deepEqual(
    [list.asked, list.shown],
    [
      ['', ''],
      ['a', 'b'],
    ],
  )
})

test('a later load waits until the earlier one is shown', async () => {
  const slow = Promise.withResolvers<Answer>()
  const a = listOf(whole('1', 'a'), whole('2', 'a', 'b'))
  const b = listOf(slow.promise)
  const together = refreshTogether([a, b])
  const later = a.refresh()
  slow.resolve(whole('1', 'x'))
  await Promise.all([together, later])
  assert.deepEqual(
    [a.asked, a.shown],
    [
      ['', '1'],
      ['a', 'ab'],
    ],
  )
})

test('refreshTogether shows what it can, then fails with the first failure', async () => {
  const [a, b, c] = [
    listOf(whole('1', 'a')),
    listOf(new Error('b failed')),
    listOf(whole('1', 'c')),
  ]
  await assert.rejects(refreshTogether([a, undefined, b, c]), /b failed/)
  assert.deepEqual([a.shown, b.shown, c.shown], [['a'], [], ['c']])
})

test('version counts: changes and removals give new counts', () => {
  const held = { blocks: { a: 1, b: 2 }, prompts: {} }
  const delta: VersionCountsDelta = {
    cursor: '2',
    full: false,
    changed: { blocks: { b: 3 }, prompts: {} },
    removed: { blocks: ['a'], prompts: [] },
  }
  assert.deepEqual(applyVersionCountsDelta(held, delta), { blocks: { b: 3 }, prompts: {} })
  assert.equal(applyVersionCountsDelta(held, { cursor: '3', full: false }), held)
  assert.throws(() => applyVersionCountsDelta(held, { cursor: '3', full: true }), ListDeltaError)
})

/*
 * Checks how lists follow the back end by cursor: the functions that merge news into what is held,
 * and the loads that fetch, apply and show it. `listOf` runs a real `createListSync` on a queue of
 * prepared answers and records the cursors asked for and the lists shown, which the tests then
 * compare. Answers are used up in order, so a test has to prepare one for each read, including a
 * second read of the whole list.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ListNews, VersionCountsDelta } from '../../../shared/items.ts'
import {
  applyListNews,
  applyUnresolvedNews,
  applyVersionCountsDelta,
  createListSync,
  EMPTY_VERSION_COUNTS,
  ListNewsError,
  refreshTogether,
} from './listSync.ts'

type Item = { id: string; name?: string }
type Answer = ListNews<Item> | Error

const whole = (cursor: string, ...ids: string[]): Answer => {
  return { cursor, full: true, items: ids.map((id) => ({ id })) }
}
/**
 * `after[i]` is the id that `items[i]` follows, null for the beginning. The cursor is '2' each
 * time.
 */
const news = (items: Item[], after: (string | null)[], gone: string[] = []): ListNews<Item> => {
  return { cursor: '2', full: false, items, after, gone }
}

/** A list whose back end gives these answers, one after the other. */
function listOf(...answers: (Answer | Promise<Answer>)[]) {
  const asked: string[] = []
  const shown: string[] = []
  const list = createListSync<Item[], ListNews<Item>>({
    async fetch(cursor) {
      asked.push(cursor)
      // Awaiting the entry lets a test pass a promise and hold a load open.
      const answer = await answers.shift()
      if (!answer || answer instanceof Error) throw answer
      return answer
    },
    apply: applyListNews,
    initial: [],
    onChange: (items) => shown.push(items.map((item) => item.id).join('')),
  })
  return { ...list, asked, shown }
}

test('changed items stand where the back end says; the others stay the very same', () => {
  const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((id) => ({ id }))
  const held = [a!, b!, c!, d!]
  const [x, y, newC] = [{ id: 'x' }, { id: 'y' }, { id: 'c', name: 'new' }]
  // In the second case null puts `newC` first and `x` follows it; `a` is gone, so `b` and `d` come
  // after. In the third, `y` follows `x`, which is itself new.
  for (const [answer, expected] of [
    [news([newC], ['b']), [a, b, newC, d]],
    [news([newC, x], [null, 'c'], ['a']), [newC, x, b, d]],
    [news([x, y], ['d', 'x'], ['unknown']), [a, b, c, d, x, y]],
    [news([], [], ['b', 'd']), [a, c]],
  ] as const) {
    const next = applyListNews<Item>(held, answer)
    assert.deepEqual(next, expected)
    // `deepEqual` would also accept copies; this proves that they are the same objects.
    assert.ok(next.every((item, index) => item === expected[index]))
  }
  assert.equal(applyListNews(held, news([], [], ['unknown'])), held)
})

test('an answer with nothing new moves the cursor and shows nothing', async () => {
  const list = listOf(whole('1', 'a'), news([], []), news([], []))
  for (let i = 0; i < 3; i++) await list.refresh()
  assert.deepEqual([list.asked, list.shown], [['', '1', '2'], ['a']])
})

// With 'z' unknown, only `a` is placed where two items are due, so `applyListNews` throws. Both
// cases then read again with an empty cursor.
for (const [what, answer] of [
  ['a place after an unknown item', news([{ id: 'b' }], ['z'])],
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

// The cursor was already empty, so there is nothing wider to read. The failed load must still end
// its turn, or the second refresh would wait forever.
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
  // The fetch starts only after an await. A reset before it would come before the load notes its
  // epoch, and cursor '1' would be kept.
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
  // `a` has its answer, but isn't shown until `b` settles. This load has to wait for that, or it
  // would ask with '' instead of '1'.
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
  // The undefined entry is skipped, and `c` is shown although `b` before it failed.
  await assert.rejects(refreshTogether([a, undefined, b, c]), /b failed/)
  assert.deepEqual([a.shown, b.shown, c.shown], [['a'], [], ['c']])
})

test('version counts: changes and removals give new counts', () => {
  const counts = { blocks: { a: 1, b: 2 }, prompts: {} }
  const held = applyVersionCountsDelta(EMPTY_VERSION_COUNTS, { cursor: '1', full: true, counts })
  const delta: VersionCountsDelta = {
    cursor: '2',
    full: false,
    changed: { blocks: { b: 3 }, prompts: {} },
    removed: { blocks: ['a'], prompts: [] },
  }
  const blocks = new Map([['b', 3]])
  assert.deepEqual(applyVersionCountsDelta(held, delta), { blocks, prompts: new Map() })
  // The count is the held one and `x` isn't held, so the very same object comes back.
  const same = { blocks: { b: 2 }, prompts: {} }
  const removed = { blocks: ['x'], prompts: [] }
  assert.equal(
    applyVersionCountsDelta(held, { cursor: '3', full: false, changed: same, removed }),
    held,
  )
  assert.throws(() => applyVersionCountsDelta(held, { cursor: '3', full: true }), ListNewsError)
})

test('unresolved names: an item without any leaves the report', () => {
  const held = { blocks: { a: ['x'], b: ['y'] }, prompts: {} }
  const news = (blocks: Record<string, string[]>) => {
    return applyUnresolvedNews(held, { cursor: '2', full: false, blocks, prompts: {} })
  }
  assert.deepEqual(news({ a: [], b: ['y', 'z'] }).blocks, { b: ['y', 'z'] })
  // No names and no entry count as equal, so `c` adds nothing.
  assert.equal(news({ a: ['x'], c: [] }), held)
})

/*
 * Checks the beginning of a list against orders written out by hand, for blocks and prompts alike.
 * Both get the same names, marks and times, so one table of expected names serves both lists. Each
 * item must also equal the one with its id in the whole list, which is read beforehand.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { FirstItemsOrder } from '../../../shared/items.ts'
import { createLibrary } from '../../storage/libraries.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { createBlock, setBlockArchived } from '../blocks/blocks.ts'
import { createPrompt } from '../prompts/prompts.ts'
import { firstItems } from './firstItems.ts'
import { wholeList } from './listNews.ts'
import { blockList, promptList } from './lists.ts'

test('the first items are those with which the whole list begins, of all libraries', (t) => {
  openTestLibrary(t)
  t.mock.timers.enable({ apis: ['Date'], now: Date.parse('2026-03-01') })
  const team = createLibrary({ name: 'Team' })
  const base = { description: '', tags: [], saveMode: 'static' as const, staticText: 'Text' }
  for (const [index, name] of ['b', 'Ä', 'a', 'Z', 'É', 'e', '1'].entries()) {
    // Each name gets its own second, so the orders by time rest on the times and not on the row
    // numbers that settle ties.
    t.mock.timers.tick(1000)
    const libraryId = index % 3 === 0 ? team.id : 'local'
    // By index the ratings are null, null, 3, 4, 1, 2, 3. A null counts as -1, so upwards Ä and b
    // come before É with 1; downwards Z with 4 leads, then 1 and a, both with 3, from A to Z.
    const marks = { favorite: index % 2 === 0, rating: index < 2 ? null : 1 + (index % 4) }
    const type = index < 4 ? 'Role' : 'Task'
    createBlock({ name, type, content: `Text ${index}`, ...marks }, libraryId)
    createPrompt({ ...base, name, ...marks }, libraryId)
  }
  const archived = createBlock({ name: '0', type: 'Role', content: '' })
  setBlockArchived(archived.id, true, 'local')

  const lists = [
    { list: blockList(false), whole: wholeList('blocks').items },
    { list: promptList(false), whole: wholeList('prompts').items },
  ]
  for (const [by, ascending, descending] of [
    ['name', '1 a Ä', 'Z É e'],
    ['createdAt', 'b Ä a', '1 e É'],
    ['updatedAt', 'b Ä a', '1 e É'],
    // Equal ones always read from A to Z.
    ['favorite', 'Ä e Z', '1 a b'],
    ['rating', 'Ä b É', 'Z 1 a'],
  ] as [FirstItemsOrder['by'], string, string][]) {
    for (const { list, whole } of lists) {
      for (const [order, expected] of [
        [{ by, descending: false, count: 3 }, ascending],
        [{ by, descending: true, count: 3 }, descending],
      ] as const) {
        const { items, total } = firstItems<(typeof whole)[number]>(list, order)
        assert.equal(total, 7)
        assert.equal(items.map(({ name }) => name).join(' '), expected, `${list.name} by ${by}`)
        assert.deepEqual(
          items,
          items.map(({ id }) => whole.find((item) => item.id === id)),
        )
      }
    }
  }
  // Unlike marks, equal types follow the row number, which turns around with the direction: the
  // Tasks 1, e and É come newest first, then the newest Role, Z.
  const { items } = firstItems(blockList(false), { by: 'type', descending: true, count: 4 })
  assert.deepEqual(
    items.map(({ name }) => name),
    ['1', 'e', 'É', 'Z'],
  )
})

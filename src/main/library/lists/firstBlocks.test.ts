/*
 * Checks that the short beginning of the block list agrees with the whole list, for every order in
 * `FIRST_ITEMS_BY` and in both directions. Eight active blocks are spread over two libraries, the
 * whole list is read once, and its sorted values are what each answer of three is held against.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { FIRST_ITEMS_BY } from '../../../shared/items.ts'
import { createLibrary } from '../../storage/libraries.ts'
import { openTestLibrary } from '../../storage/testLibrary.ts'
import { createBlock, setBlockArchived } from '../blocks/blocks.ts'
import { firstBlocks } from './firstBlocks.ts'
import { wholeList } from './listNews.ts'

test('the first blocks are those with which the whole list begins, of all libraries', (t) => {
  openTestLibrary(t)
  const team = createLibrary({ name: 'Team' })
  for (const [index, name] of ['b', 'Ä', 'a', 'Z', 'b', 'É', 'e', '1'].entries()) {
    const libraryId = index % 3 === 0 ? team.id : 'local'
    createBlock({ name, type: 'Role', content: `Text ${index}` }, libraryId)
  }
  // Its name would come first from A to Z and it would make the total 9, so it shows that archived
  // blocks are left out.
  const archived = createBlock({ name: '0', type: 'Role', content: '' })
  setBlockArchived(archived.id, true, 'local')

  const { items } = wholeList('blocks')
  for (const by of FIRST_ITEMS_BY) {
    // Values are compared instead of ids, since blocks made in the same instant may stand either
    // way.
    const values = items.map((block) => block[by].toLowerCase())
    const sorted = values.sort(by === 'name' ? (a, b) => a.localeCompare(b) : undefined)
    for (const descending of [false, true]) {
      const first = firstBlocks({ by, descending, count: 3 })
      assert.equal(first.total, 8)
      assert.deepEqual(
        first.items.map((block) => block[by].toLowerCase()),
        (descending ? sorted.toReversed() : sorted).slice(0, 3),
      )
      for (const block of first.items) {
        assert.deepEqual(
          block,
          items.find(({ id }) => id === block.id),
        )
      }
    }
  }
})

import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ListedBlock } from '../../../shared/items.ts'
import { toCountedEntries } from './entries.ts'
import { testBlock } from './testItems.ts'
import { withLibraries } from './withLibraries.ts'

test('an entry is another one only when its item, a count or its library’s name is', () => {
  const [a, b, c] = ['a', 'b', 'c'].map((name) => testBlock(name))
  const named = withLibraries(() => 'Personal')
  const listed = (
    blocks: ListedBlock[],
    versions: [string, number][] = [],
    uses: [string, number][] = [],
  ) =>
    named(
      toCountedEntries(
        blocks,
        [],
        { blocks: new Map(versions), prompts: new Map() },
        new Map(uses),
      ),
    )
  const before = listed([a!, b!, c!])
  const after = listed([a!, { ...b!, name: 'B' }, c!])
  assert.deepEqual(
    [after[0] === before[0], after[1]?.name, after[2] === before[2]],
    [true, 'B', true],
  )

  const counted = listed([a!, b!, c!], [['a', 2]], [['b', 3]])
  assert.equal(counted[0]?.versionCount, 2)
  assert.equal(counted[1]?.kind === 'block' && counted[1].usedByCount, 3)
  assert.equal(counted[2], before[2])

  assert.equal(withLibraries(() => 'Team')(before)[0]?.libraryName, 'Team')
})

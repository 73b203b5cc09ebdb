/*
 * Checks how paths, labels, descendants and contents are worked out from a flat list of folders
 * that know only their parent. The tests share one list, which is damaged on purpose in two
 * places.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Folder } from '../../../shared/items.ts'
import {
  folderAncestorIds,
  folderContents,
  folderDescendantIds,
  folderPathLabel,
  placeLabel,
} from './folderTree.ts'

const folder = (id: string, parentId: string | null) =>
  ({ id, parentId, name: id.toUpperCase() }) as Folder

/**
 * Children stand before their parents, so no result can lean on the order of the list. The parent
 * of "lost" is not in it, and "x" and "y" are each other's parent.
 */
const FOLDERS = [
  folder('d', 'b'),
  folder('e', 'c'),
  folder('b', 'a'),
  folder('c', 'a'),
  folder('a', null),
  folder('lost', 'gone'),
  folder('x', 'y'),
  folder('y', 'x'),
]

// From "x" the walk up meets "y", then "x" again, and stops: turned round, that reads "Y / X".
// "gone" has no path and so gets the top label, yet "lost" is found below it, because descendants
// are looked up by parent id alone.
for (const [what, folderId, path, short, descendants] of [
  ['the top', 'a', 'A', '… A', ['b', 'c', 'd', 'e']],
  ['three deep', 'd', 'A / B / D', '… D', []],
  ['a parent that is gone', 'lost', 'LOST', '… LOST', []],
  ['no such folder', 'gone', 'My Files', 'My Files', ['lost']],
  ['parents in a loop', 'x', 'Y / X', '… X', ['y']],
] as const) {
  test(`a folder's place: ${what}`, () => {
    assert.equal(folderPathLabel(FOLDERS, folderId), path)
    assert.equal(placeLabel(FOLDERS, 'local', folderId, true), short)
    assert.deepEqual(folderDescendantIds(FOLDERS, folderId), descendants)
  })
}

test('a path starts at the top folder and ends with the folder itself', () => {
  assert.deepEqual(folderAncestorIds(FOLDERS, 'd'), ['a', 'b', 'd'])
  assert.deepEqual(folderAncestorIds(FOLDERS, null), [])
})

test('a folder’s contents are what lies in it and anywhere below it', () => {
  const inFolder = (folderId: string | null) => ({ id: `in ${folderId}`, folderId })
  const blocks = [inFolder('b'), inFolder('d'), inFolder('c'), inFolder(null)]
  assert.deepEqual(folderContents(FOLDERS, blocks, [inFolder('b')], 'b'), {
    folders: ['d'],
    blocks: ['in b', 'in d'],
    prompts: ['in b'],
  })
})

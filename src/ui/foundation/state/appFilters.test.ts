import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Folder, Library } from '../../../shared/items.ts'
import { allFeatures } from '../../../shared/settings/features.ts'
import {
  type AppFilters,
  clickTag,
  dropHiddenFilters,
  leaveGoneFolder,
  leaveGoneTags,
  NO_FILTERS,
  withFolder,
} from './appFilters.ts'

for (const [what, active, compound, expected] of [
  ['alone clears it', ['a'], false, []],
  ['replaces others', ['b', 'c'], false, ['a']],
  ['among others leaves only it', ['a', 'b'], false, ['a']],
  ['with Ctrl adds it', ['b'], true, ['b', 'a']],
  ['with Ctrl removes it', ['a', 'b'], true, ['b']],
] as const) {
  test(`a click on tag a ${what}`, () => {
    assert.deepEqual([...clickTag(new Set(active), 'a', compound)], expected)
  })
}

test('a folder of another library takes the library filter along, and for one that has gone there is none', () => {
  const folders = [{ id: 'f', libraryId: 'team' }] as Folder[]
  const limited = { ...NO_FILTERS, activeLibraryId: 'local' }
  assert.equal(withFolder(limited, 'f', folders).activeLibraryId, 'team')
  assert.equal(withFolder(limited, null, folders).activeLibraryId, 'local')
  assert.equal(withFolder(NO_FILTERS, 'f', folders).activeLibraryId, null)
  assert.deepEqual(withFolder(limited, 'gone', folders), limited)
})

test('a folder that is deleted leaves the person in the nearest one above it', () => {
  const folder = (id: string, parentId: string | null) => ({ id, parentId }) as Folder
  const before = [folder('work', null), folder('drafts', 'work'), folder('old', 'drafts')]
  const loop = [folder('a', 'b'), folder('b', 'a')]
  for (const [activeFolderId, last, now, expected] of [
    ['old', before, before.slice(0, 1), 'work'],
    ['old', before, [], null],
    ['work', before, before.slice(0, 1), 'work'],
    ['new', before, before.slice(0, 1), 'new'],
    ['a', loop, [], null],
  ] as const) {
    const left = leaveGoneFolder({ ...NO_FILTERS, activeFolderId }, last, now)
    assert.equal(left.activeFolderId, expected)
  }
})

test('a tag that goes takes its filter along, but not one that was never listed', () => {
  const active = new Set(['Draft', 'mail', 'archived'])
  const left = leaveGoneTags(active, ['draft', 'mail'], ['mail'])
  assert.deepEqual([...left], ['mail', 'archived'])
})

test('filters that the person can’t see any more are dropped', () => {
  const all: AppFilters = {
    activeFolderId: 'f',
    activeLibraryId: 'team',
    activeTags: new Set(['a']),
    favoriteOnly: true,
    minRating: 3,
    unresolvedOnly: true,
  }
  const libraries = [{ id: 'local' }] as Library[]
  assert.equal(dropHiddenFilters(all, allFeatures(true), []), all)
  assert.deepEqual(dropHiddenFilters(all, allFeatures(true), libraries), {
    ...all,
    activeLibraryId: null,
  })
  assert.deepEqual(dropHiddenFilters(all, allFeatures(false), libraries), {
    ...NO_FILTERS,
    activeFolderId: 'f',
  })
})

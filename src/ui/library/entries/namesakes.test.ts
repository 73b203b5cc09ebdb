/*
 * Checks which places are shown for items that share a name, with cases for case differences,
 * nested folders, no folder and separate libraries.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Folder, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { placesOfNamesakes } from './namesakes.ts'

test('items of the same name say where the ways to them part', () => {
  const folders = [
    ['clients', 'Clients', null],
    ['films', '007 Films', 'clients'],
    ['bakery', 'Bakery', 'clients'],
    ['films mails', 'Mails', 'films'],
    ['bakery mails', 'Mails', 'bakery'],
  ].map(([id, name, parentId]) => ({ id, name, parentId }) as Folder)
  // Each case lists items, then the place expected for each in the same order. In the second, the
  // ways part at depth 1, where the item in "Clients" has no folder left, so its last folder's
  // name stands in. In the fourth, the personal "Bill" gets null because its namesakes are in
  // another library. In the last, both lie together, so there is nothing to tell apart.
  const cases: [items: [name: string, folderId: string | null, libraryId?: string][], unknown][] = [
    [
      [
        ['Bill', 'films mails'],
        ['bill', 'bakery mails'],
      ],
      ['007 Films / Mails', 'Bakery / Mails'],
    ],
    [
      [
        ['Bill', 'clients'],
        ['Bill', 'bakery'],
      ],
      ['Clients', 'Bakery'],
    ],
    [
      [
        ['Bill', null],
        ['Bill', 'bakery'],
        ['Tone', null],
      ],
      ['My Files', 'Clients / Bakery', null],
    ],
    [
      [
        ['Bill', null, 'team'],
        ['Bill', 'films', 'team'],
        ['Bill', null],
      ],
      ['No folder', 'Clients / 007 Films', null],
    ],
    [
      [
        ['Bill', 'films'],
        ['Bill', 'films'],
      ],
      [null, null],
    ],
  ]
  for (const [items, expected] of cases) {
    const listed = items.map(([name, folderId, libraryId = PERSONAL_LIBRARY_ID]) => ({
      ...{ name, folderId, libraryId },
    }))
    assert.deepEqual(listed.map(placesOfNamesakes(listed, folders)), expected)
  }
})

/*
 * Checks which folders `foldersInFolder` lists and in what order, by running one small set of
 * folders through a table of listings and comparing names.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Folder } from '../../shared/items.ts'
import { foldersInFolder } from './explorerPlace.ts'

/**
 * The name doubles as the id, so 'Work' can be given as a parent. `day` must be a single digit, as
 * the zero before it is fixed.
 */
const folder = (name: string, parentId: string | null, libraryId: string, day: number) => {
  const time = `2026-03-0${day}T12:00:00.000Z`
  return { id: name, name, parentId, libraryId, createdAt: time, updatedAt: time } as Folder
}
const FOLDERS = [
  folder('Zoo', null, 'local', 1),
  folder('art', null, 'team', 2),
  folder('Work', null, 'local', 3),
  folder('Zoo notes', 'Work', 'local', 4),
]
/**
 * The base that each case varies: top level, every library, no search.
 */
const TOP = { parentId: null, libraryId: null, query: '', sortKey: 'name', sortDir: 'asc' } as const

// By date the days 3, 2, 1 give Work, art, Zoo. The search finds Zoo despite the spaces, but not
// 'Zoo notes', which lies in Work.
for (const [what, listing, expected] of [
  ['by name for a column that folders lack', { ...TOP, sortKey: 'rating' }, ['art', 'Work', 'Zoo']],
  [
    'by date, newest first',
    { ...TOP, sortKey: 'updatedAt', sortDir: 'desc' },
    ['Work', 'art', 'Zoo'],
  ],
  ['of one library', { ...TOP, libraryId: 'local' }, ['Work', 'Zoo']],
  ['only those here are searched', { ...TOP, query: ' zoo ' }, ['Zoo']],
  ['of a folder', { ...TOP, parentId: 'Work' }, ['Zoo notes']],
] as const) {
  test(`foldersInFolder: ${what}`, () => {
    const shown = foldersInFolder(FOLDERS, listing)
    assert.deepEqual(
      shown.map(({ name }) => name),
      expected,
    )
  })
}

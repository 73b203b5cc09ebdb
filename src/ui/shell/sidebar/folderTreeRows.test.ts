import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Folder, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import type { LibraryOverviewEntry } from '../../../shared/schemas/libraries.ts'
import { type FolderTreeRow, folderTreeRows } from './folderTreeRows.ts'

const folder = (name: string, parentId: string | null = null, libraryId = PERSONAL_LIBRARY_ID) =>
  ({ id: name, name, parentId, libraryId }) as Folder
const library = (id: string, name: string) => ({ library: { id, name } }) as LibraryOverviewEntry

const FOLDERS = [
  folder('Work'),
  folder('éclairs', 'Work'),
  folder('Drafts', 'Work'),
  folder('Zoo', 'Work'),
  folder('art'),
  folder('Support', null, 'team'),
]
const personal = library(PERSONAL_LIBRARY_ID, 'Personal')

function outline(rows: FolderTreeRow[]): string {
  return rows
    .map((row) =>
      row.shows === 'top'
        ? (row.library?.library.name ?? 'Folders')
        : '-'.repeat(row.depth) + row.folder.name,
    )
    .join(' ')
}

for (const [what, libraries, toggled, expected] of [
  ['one library, folders closed', [personal], [], 'Folders -art -Work'],
  ['an open folder', [personal], ['Work'], 'Folders -art -Work --Drafts --éclairs --Zoo'],
  ['all closed', [personal], ['Work', `library-${PERSONAL_LIBRARY_ID}`], 'Folders'],
  ['before the libraries are known', [], [], 'Folders -art -Work'],
  [
    'a row for each library',
    [personal, library('team', 'Bikes')],
    [],
    'Personal -art -Work Bikes -Support',
  ],
] as const) {
  test(`folderTreeRows: ${what}`, () => {
    const isOpen = (key: string, startsOpen: boolean) =>
      (toggled as readonly string[]).includes(key) !== startsOpen
    assert.equal(outline(folderTreeRows(FOLDERS, libraries, isOpen)), expected)
  })
}

/*
 * Carries a library's folders between the database and a bundle. On import, `parentsFirst` sorts
 * the entries so that a parent is stored, and its new id known, before the folders in it look that
 * id up.
 */
import { insertRow } from '../../storage/rows.ts'
import type { Entry } from '../bundle.ts'
import { assertId, assertIdOrNone, assertMembers, timeOf } from './fields.ts'
import type { BundleKind } from './kind.ts'

export const folders: BundleKind = {
  list: 'folders',
  thing: 'folder',
  table: 'folders',
  ids: `SELECT rowid AS number FROM folders WHERE workspace_id = :library
    ORDER BY created_at, rowid`,
  entry: (row) => ({
    id: row.id,
    name: row.name,
    parentId: row.parent_id,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }),
  check: (_bundle, source) => (folder) => {
    assertId(folder.id, 'folder id', source)
    assertIdOrNone(folder.parentId, 'folder parentId', source)
    assertMembers(folder, 'folder', { texts: ['name'], times: ['createdAt', 'updatedAt'] })
  },
  texts: [],
  insert({ db, library, bundle, ids, summary }) {
    for (const { folder, isCut } of parentsFirst(bundle.folders)) {
      insertRow(db, 'folders', {
        id: ids.store('folders', folder.id),
        workspace_id: library.id,
        name: String(folder.name),
        // Without its parent, a folder lies at the top.
        parent_id: isCut ? null : ids.find('folders', folder.parentId),
        created_at: timeOf(folder.createdAt),
        updated_at: timeOf(folder.updatedAt),
      })
      summary.folders++
    }
  },
}

/** Each folder behind its parent. Folders that are each other's parent are cut at one of them. */
function parentsFirst(folders: readonly Entry[]): { folder: Entry; isCut: boolean }[] {
  // If two entries share an id, the later one is found as the parent.
  const byId = new Map(folders.map((folder) => [folder.id, folder]))
  const placed = new Map<Entry, boolean>()
  for (const start of folders) {
    const way = new Set<Entry>()
    let next: Entry | undefined = start
    // Climbs until there is no parent, one is already placed, or the way meets itself. With A in
    // B, B in C and C in B, the way is A, B, C and B is met again: B is cut and placed first, then
    // C and A follow.
    while (next && !placed.has(next) && !way.has(next)) {
      way.add(next)
      next = byId.get(next.parentId)
    }
    const cut = next && way.has(next) ? next : null
    if (cut) placed.set(cut, true)
    for (const folder of [...way].reverse()) {
      if (folder !== cut) placed.set(folder, false)
    }
  }
  // A Map keeps the order of insertion, which is the order worked out above.
  return [...placed].map(([folder, isCut]) => ({ folder, isCut }))
}

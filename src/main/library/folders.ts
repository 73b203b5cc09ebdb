import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { AppError } from '../../shared/errors.ts'
import { type EntityType, type Folder, PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { FOLDER_IN_OTHER_LIBRARY } from '../../shared/libraries.ts'
import type { Begun } from '../../shared/schemas/began.ts'
import type { FolderInput, FolderPatch } from '../../shared/schemas/folders.ts'
import { IN_JSON_IDS, type Libraries, scopeSql } from '../storage/conditions.ts'
import { getDb } from '../storage/database.ts'
import { LibraryRuleError } from '../storage/libraries.ts'
import { rowToFolder } from '../storage/records.ts'
import {
  inParts,
  type Steps,
  stampRow,
  withoutSyncCapture,
  withTransaction,
} from '../storage/transactions.ts'
import { assertCanWrite } from '../storage/writeRules.ts'
import { settled } from './settled.ts'
import { timeOfEdit } from './timeOfEdit.ts'

export class FolderNotFoundError extends AppError {
  constructor(parentId: string) {
    super(400, `Parent folder not found: ${parentId}`)
  }
}

export class FolderCycleError extends AppError {
  constructor() {
    super(400, 'A folder cannot be moved into itself or one of its own descendants')
  }
}

export function getFolders(libraries: Libraries = PERSONAL_LIBRARY_ID): Folder[] {
  const scope = scopeSql(libraries)
  return getDb()
    .prepare(`SELECT * FROM folders WHERE ${scope.sql} ORDER BY created_at, rowid`)
    .all(...scope.params)
    .map(rowToFolder)
}

export function createFolder(input: FolderInput, libraryId = PERSONAL_LIBRARY_ID): Folder {
  const db = getDb()
  const { name, parentId } = input
  if (parentId !== null) assertParentFolderExists(db, parentId, libraryId)
  const id = randomUUID()
  const now = new Date().toISOString()
  withTransaction(db, () => {
    assertCanWrite(db, libraryId)
    db.prepare(`
      INSERT INTO folders (id, workspace_id, name, parent_id, created_at, updated_at)
      VALUES (?, ?, ?, ?, ?, ?)`).run(id, libraryId, name, parentId, now, now)
    stampRow(db, 'folders', id)
  })
  return { id, libraryId, name, parentId, createdAt: now, updatedAt: now }
}

export function updateFolder(
  id: string,
  save: Begun<FolderPatch>,
  libraryId = PERSONAL_LIBRARY_ID,
): Folder | null {
  const db = getDb()
  const folder = findFolder(db, id, libraryId)
  if (!folder) return null
  const patch = settled(save, folder, libraryId)
  const { name = folder.name, parentId = folder.parentId } = patch
  if (patch.parentId != null) {
    assertParentFolderExists(db, patch.parentId, libraryId)
    assertNoFolderCycle(db, id, patch.parentId, libraryId)
  }
  const updatedAt = timeOfEdit(folder.updatedAt)
  withTransaction(db, () => {
    assertCanWrite(db, libraryId)
    if (parentId !== folder.parentId) forgetEarlyFolder(db, 'folder', id, libraryId)
    db.prepare('UPDATE folders SET name = ?, parent_id = ?, updated_at = ? WHERE id = ?').run(
      name,
      parentId,
      updatedAt,
      id,
    )
    stampRow(db, 'folders', id)
  })
  return { ...folder, name, parentId, updatedAt }
}

const FILED = [
  ['block', 'blocks', 'folder_id'],
  ['prompt', 'prompts', 'folder_id'],
  ['folder', 'folders', 'parent_id'],
]

/**
 * What lay in the folders comes to the top, and remembers where it was: on another computer, an edit
 * of a folder may turn out to be newer than its deletion. Each computer does that by itself. To send
 * these items would count as an edit, and replace what others have written in them meanwhile.
 */
export function* removeFolderRows(db: DatabaseSync, folderIds: readonly string[]): Steps<void> {
  const ids = JSON.stringify(folderIds)
  for (const [kind, table, column] of FILED) {
    const filed = db
      .prepare(`SELECT id FROM ${table} WHERE ${column} ${IN_JSON_IDS} ORDER BY rowid`)
      .all(ids)
      .map((row) => row.id)
    const remember = db.prepare(`
      INSERT OR REPLACE INTO sync_early_folders (library_id, kind, item_id, folder_id)
      SELECT workspace_id, '${kind}', id, ${column} FROM ${table} WHERE id ${IN_JSON_IDS}
      ORDER BY rowid`)
    const takeOut = db.prepare(`UPDATE ${table} SET ${column} = NULL WHERE id ${IN_JSON_IDS}`)
    yield* inParts(filed, (part) =>
      withoutSyncCapture(db, () => {
        remember.run(JSON.stringify(part))
        takeOut.run(JSON.stringify(part))
      }),
    )
  }
  db.prepare(`
    DELETE FROM sync_early_folders WHERE kind = 'folder' AND item_id ${IN_JSON_IDS}`).run(ids)
  db.prepare(`DELETE FROM folders WHERE id ${IN_JSON_IDS}`).run(ids)
}

/** For every write that puts an item into a folder; an unknown folder is left to `withItemTransaction`. */
export function assertFolderInLibrary(
  db: DatabaseSync,
  folderId: string | null | undefined,
  libraryId: string,
) {
  if (folderId == null) return
  const folder = db.prepare('SELECT workspace_id FROM folders WHERE id = ?').get(folderId)
  if (folder && folder.workspace_id !== libraryId) {
    throw new LibraryRuleError(409, FOLDER_IN_OTHER_LIBRARY, 'FOLDER_IN_OTHER_LIBRARY')
  }
}

/**
 * For every write by which a person files an item. It may lie at the top only until sync brings the
 * folder that it was put into before: that one must not take it back.
 */
export function forgetEarlyFolder(
  db: DatabaseSync,
  kind: EntityType | 'folder',
  id: string,
  libraryId: string,
) {
  db.prepare(`
    DELETE FROM sync_early_folders WHERE library_id = ? AND kind = ? AND item_id = ?`).run(
    libraryId,
    kind,
    id,
  )
}

/**
 * `withTransaction` for writes of a block's or a prompt's row. Their folder is the only thing
 * that the database can find missing, and that is the caller's mistake, not a bug.
 */
export function withItemTransaction<Result>(db: DatabaseSync, body: () => Result): Result {
  try {
    return withTransaction(db, body)
  } catch (error) {
    throw isMissingReference(error) ? new AppError(400, 'Folder not found') : error
  }
}

function assertParentFolderExists(db: DatabaseSync, parentId: string, libraryId: string) {
  if (!findFolder(db, parentId, libraryId)) throw new FolderNotFoundError(parentId)
}

function assertNoFolderCycle(
  db: DatabaseSync,
  folderId: string,
  newParentId: string,
  libraryId: string,
) {
  // In a damaged library the parents may form a loop already: each is visited once.
  const passed = new Set<string>()
  let current: string | null = newParentId
  while (current !== null && !passed.has(current)) {
    if (current === folderId) throw new FolderCycleError()
    passed.add(current)
    current = findFolder(db, current, libraryId)?.parentId ?? null
  }
}

/** The folder, then all folders below it, level by level. */
export function collectFolderAndDescendants(
  folders: readonly Pick<Folder, 'id' | 'parentId'>[],
  folderId: string,
): string[] {
  const children = Map.groupBy(folders, (folder) => folder.parentId)
  const found = new Set([folderId])
  // The loop also visits what it adds, and a Set adds nothing twice.
  for (const id of found) {
    for (const child of children.get(id) ?? []) found.add(child.id)
  }
  return [...found]
}

export function findFolder(db: DatabaseSync, id: string, libraryId: string): Folder | null {
  const row = db
    .prepare('SELECT * FROM folders WHERE id = ? AND workspace_id = ?')
    .get(id, libraryId)
  return row ? rowToFolder(row) : null
}

function isMissingReference(error: unknown): boolean {
  const SQLITE_CONSTRAINT_FOREIGNKEY = 787
  return (
    error instanceof Error && 'errcode' in error && error.errcode === SQLITE_CONSTRAINT_FOREIGNKEY
  )
}

/** How folders are deleted, and what goes with them. */

import type { DatabaseSync } from 'node:sqlite'
import { AppError } from '../../shared/errors.ts'
import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { FOLDER_NOT_EMPTY_MESSAGE, type FolderContents } from '../../shared/schemas/folders.ts'
import { IN_JSON_IDS } from '../storage/conditions.ts'
import { getDb } from '../storage/database.ts'
import { MANY_ITEMS, writeWhole } from '../storage/longTransaction.ts'
import { inParts, type Steps } from '../storage/transactions.ts'
import { assertCanWrite } from '../storage/writeRules.ts'
import { collectFolderAndDescendants, findFolder, getFolders, removeFolderRows } from './folders.ts'
import { markDeleted, markPromptsDeleted } from './itemState.ts'

export class FolderNotEmptyError extends AppError {
  constructor() {
    super(409, FOLDER_NOT_EMPTY_MESSAGE)
  }
}

class FolderInUseError extends AppError {
  constructor(name: string) {
    super(409, `“${name}” stays, with what has come into it meanwhile.`, 'FOLDER_IN_USE')
  }
}

/**
 * Removes a folder for good. What lies in it is deleted with it only when `recursive` says
 * so; archived items and deleted ones never hinder, and lose their folder.
 */
export function deleteFolder(
  id: string,
  { recursive = false }: { recursive?: boolean } = {},
  libraryId = PERSONAL_LIBRARY_ID,
): Promise<void> {
  return writeWhole(holdsMany(id, libraryId), function* (db) {
    if (!findFolder(db, id, libraryId)) return
    const full = hasContents(db, id, libraryId)
    if (full && !recursive) throw new FolderNotEmptyError()
    const folderIds = full ? collectFolderAndDescendants(getFolders(libraryId), id) : [id]
    assertCanWrite(db, libraryId)
    if (full) yield* deleteItemsIn(db, folderIds, libraryId)
    yield* removeFolderRows(db, folderIds)
  })
}

/**
 * Removes a folder with what somebody was told that lies in it. What has come into it since stays
 * where it is, with the folders around it; archived items lose their folder.
 */
export async function deleteFolderWith(id: string, contents: FolderContents, libraryId: string) {
  const named = new Set([id, ...contents.folders])
  const kept = await writeWhole(holdsMany(id, libraryId), function* (db) {
    const folder = findFolder(db, id, libraryId)
    if (!folder) return null
    const folders = getFolders(libraryId)
    const folderIds = collectFolderAndDescendants(folders, id)
    assertCanWrite(db, libraryId)
    yield* deleteItemsIn(db, folderIds, libraryId, contents)
    const kept = new Set(
      folderIds.filter((each) => !named.has(each) || hasItems(db, each, libraryId)),
    )
    // From the innermost out: a folder stays for those in it.
    for (const each of folderIds.toReversed()) {
      const parentId = folders.find((folder) => folder.id === each)?.parentId
      if (kept.has(each) && each !== id && parentId) kept.add(parentId)
    }
    yield* removeFolderRows(
      db,
      folderIds.filter((each) => !kept.has(each)),
    )
    return kept.has(id) ? folder : null
  })
  if (kept) throw new FolderInUseError(kept.name)
}

function holdsMany(folderId: string, libraryId: string): boolean {
  const folderIds = JSON.stringify(collectFolderAndDescendants(getFolders(libraryId), folderId))
  const filed = getDb().prepare(`
    SELECT count(*) AS items FROM (
      SELECT 1 FROM blocks WHERE folder_id ${IN_JSON_IDS}
      UNION ALL SELECT 1 FROM prompts WHERE folder_id ${IN_JSON_IDS})`)
  return Number(filed.get(folderIds, folderIds)?.items) >= MANY_ITEMS
}

function hasContents(db: DatabaseSync, folderId: string, libraryId: string): boolean {
  const subfolder = db
    .prepare('SELECT 1 FROM folders WHERE workspace_id = ? AND parent_id = ?')
    .get(libraryId, folderId)
  return subfolder !== undefined || hasItems(db, folderId, libraryId)
}

/** Archived and deleted ones, and those embedded in prompts, don't count. */
function hasItems(db: DatabaseSync, folderId: string, libraryId: string): boolean {
  const found = db.prepare(`
    SELECT 1 FROM blocks WHERE workspace_id = :libraryId AND folder_id = :folderId
      AND scoped_to_prompt_id IS NULL AND archived_at IS NULL AND deleted_at IS NULL
    UNION ALL
    SELECT 1 FROM prompts WHERE workspace_id = :libraryId AND folder_id = :folderId
      AND archived_at IS NULL AND deleted_at IS NULL
    LIMIT 1`)
  return found.get({ libraryId, folderId }) !== undefined
}

/** `only`: those among them that may go. */
function* deleteItemsIn(
  db: DatabaseSync,
  folderIds: readonly string[],
  libraryId: string,
  only: FolderContents | null = null,
): Steps<void> {
  const now = new Date().toISOString()
  const idsOf = (items: string, chosen: readonly string[] | undefined) => {
    const found = db
      .prepare(`SELECT id FROM ${items} AND workspace_id = ? AND folder_id ${IN_JSON_IDS}`)
      .all(libraryId, JSON.stringify(folderIds))
      .map((row) => String(row.id))
    return chosen ? [...new Set(found).intersection(new Set(chosen))] : found
  }
  // An embedded block goes with its prompt, which may have moved to another folder without it.
  const blocks = idsOf('blocks WHERE scoped_to_prompt_id IS NULL', only?.blocks)
  const prompts = idsOf('prompts WHERE deleted_at IS NULL', only?.prompts)
  yield* inParts(blocks, (part) => markDeleted(db, 'blocks', part, now))
  yield* inParts(prompts, (part) => markPromptsDeleted(db, part, now))
}

/**
 * Which blocks a prompt may be built from: its own, and those of its library that belong to no
 * prompt. Only a personal prompt may use blocks of any library, since nobody else has to be able
 * to read it.
 */

import type { DatabaseSync } from 'node:sqlite'
import { AppError } from '../../../shared/errors.ts'
import { type BlockRef, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { isSafeId } from '../../../shared/schemas/ids.ts'
import { IN_JSON_IDS, scopeSql } from '../../storage/conditions.ts'
import {
  isLibraryVisible,
  LIBRARY_MESSAGES,
  LibraryRuleError,
  listLibraries,
  requireLibrary,
} from '../../storage/libraries.ts'
import { parseBlockRefs } from '../../storage/storedLists.ts'
import { quotedNames } from './setSteps.ts'

/** What a refusal says of an item that is in the way. */
export type ItemSummary = { id: string; name: string; libraryId: string }

class CrossLibraryRefError extends AppError {
  constructor(message: string, blocks: readonly ItemSummary[], prompts: readonly ItemSummary[]) {
    super(409, message, 'CROSS_LIBRARY_REF', { blocks, prompts })
  }
}

export function canUseBlocksOf(promptLibraryId: string, blockLibraryId: string): boolean {
  return promptLibraryId === blockLibraryId || promptLibraryId === PERSONAL_LIBRARY_ID
}

/** Whether the block is here, and may be used by prompts of the library. */
export function isUsableBlock(db: DatabaseSync, id: string, libraryId: string): boolean {
  const row = db
    .prepare('SELECT workspace_id AS libraryId FROM blocks WHERE id = ? AND deleted_at IS NULL')
    .get(id)
  return row !== undefined && canUseBlocksOf(libraryId, String(row.libraryId))
}

/** The blocks that a prompt of the library may not name, archived and deleted ones too, each once. */
export function crossLibraryBlocks(
  db: DatabaseSync,
  libraryId: string,
  refs: readonly BlockRef[],
): ItemSummary[] {
  if (libraryId === PERSONAL_LIBRARY_ID) return []
  const ids = new Set(refs.map((ref) => ref.blockId))
  return db
    .prepare(`
      SELECT blocks.id, blocks.name, workspace_id AS libraryId
      FROM json_each(?) AS ref JOIN blocks ON blocks.id = ref.value
      WHERE workspace_id <> ? ORDER BY ref.key`)
    .all(JSON.stringify([...ids]), libraryId) as ItemSummary[]
}

/** For every write that gives a prompt its list of blocks. */
export function assertNoCrossLibraryRefs(
  db: DatabaseSync,
  libraryId: string,
  refs: readonly BlockRef[],
) {
  const blocks = crossLibraryBlocks(db, libraryId, refs)
  if (blocks.length === 0) return
  const library = `"${requireLibrary(db, libraryId).name}"`
  const [these, them] = blocks.length === 1 ? ['this block', 'it'] : ['these blocks', 'them']
  refuseCrossLibrary(
    db,
    `A prompt in ${library} can only use blocks from ${library}. Move ${these} into ${library} first, or take ${them} out of the prompt: ${namesOf(blocks)}.`,
    blocks,
  )
}

/**
 * For every save that brings a list of blocks. What the prompt named before is not asked again:
 * it can be saved whatever has become of that.
 */
export function assertNewRefs(
  db: DatabaseSync,
  promptId: string,
  refs: readonly BlockRef[],
  before: readonly BlockRef[] = [],
) {
  const known = new Set(before.map((ref) => ref.blockId))
  const added = refs.map((ref) => ref.blockId).filter((id) => !known.has(id))
  const noId = added.find((id) => !isSafeId(id))
  if (noId !== undefined) throw new AppError(400, `"${noId}" is not the id of a block.`)
  const embedded = db
    .prepare(`SELECT id FROM blocks WHERE id ${IN_JSON_IDS} AND scoped_to_prompt_id <> ?`)
    .get(JSON.stringify(added), promptId)
  if (embedded) throw new AppError(400, embeddedElsewhere(String(embedded.id)))
}

/** Such a block goes when its prompt goes, and the other one would be left without its text. */
export function embeddedElsewhere(blockId: string): string {
  return `Block "${blockId}" is embedded in another prompt and can't be referenced here.`
}

/** The prompts that would be left with a block of another library if the block went to the target. */
export function promptsBrokenByBlockMove(
  db: DatabaseSync,
  blockId: string,
  targetLibraryId: string,
  ignored: ReadonlySet<string> = new Set(),
): ItemSummary[] {
  const strict = listLibraries(db).filter(({ id }) => !canUseBlocksOf(id, targetLibraryId))
  const scope = scopeSql(strict.map(({ id }) => id))
  // The text search only saves reading the lists that can't hold the block.
  const rows = db
    .prepare(`
      SELECT id, name, workspace_id AS libraryId, block_ids AS refs FROM prompts
      WHERE ${scope.sql} AND deleted_at IS NULL AND save_mode = 'dynamic'
        AND instr(block_ids, ?) > 0
      ORDER BY created_at, rowid`)
    .all(...scope.params, JSON.stringify(blockId)) as (ItemSummary & { refs: string })[]
  return rows
    .filter(
      ({ id, refs }) =>
        !ignored.has(id) && parseBlockRefs(refs)?.some((ref) => ref.blockId === blockId),
    )
    .map(({ id, name, libraryId }) => ({ id, name, libraryId }))
}

/** A library that is closed to the caller doesn't exist for it: no name from there may reach it. */
export function refuseCrossLibrary(
  db: DatabaseSync,
  message: string,
  blocks: readonly ItemSummary[],
  prompts: readonly ItemSummary[] = [],
): never {
  if (![...blocks, ...prompts].every((item) => isLibraryVisible(item.libraryId, db))) {
    throw new LibraryRuleError(404, LIBRARY_MESSAGES.libraryNotFound)
  }
  throw new CrossLibraryRefError(message, blocks, prompts)
}

export function namesOf(items: readonly { name: string }[]): string {
  return quotedNames(items.map((item) => item.name))
}

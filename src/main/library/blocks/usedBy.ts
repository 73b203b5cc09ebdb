/** Which prompts use a block. */

import type { DatabaseSync } from 'node:sqlite'
import type { Block, BlockRef, SaveMode, UsedByPrompt } from '../../../shared/items.ts'
import { type Libraries, scopeSql } from '../../storage/conditions.ts'
import { getDb } from '../../storage/database.ts'
import type { PromptRow } from '../../storage/records.ts'
import { parseBlockRefs } from '../../storage/storedLists.ts'

/** What tells which blocks a prompt uses. */
type PromptRefs = UsedByPrompt & { saveMode: SaveMode; blockRefs: Pick<BlockRef, 'blockId'>[] }

/** The active dynamic prompts, oldest first; with a block's id perhaps only those that name it. */
export function getPromptRefsForUsedBy(libraries: Libraries, blockId?: string): PromptRefs[] {
  const scope = scopeSql(libraries)
  const mayName = blockId === undefined ? ANY_PROMPT : mayNameSql([blockId])
  const rows = getDb()
    .prepare(`
      SELECT id, name, workspace_id, save_mode, block_ids FROM prompts
      WHERE ${scope.sql} AND archived_at IS NULL AND deleted_at IS NULL AND save_mode = 'dynamic'
        AND ${mayName.sql}
      ORDER BY created_at, rowid`)
    .all(...scope.params, ...mayName.params) as PromptRow[]
  return rows.map((row) => ({
    id: row.id,
    name: row.name,
    libraryId: row.workspace_id,
    saveMode: row.save_mode,
    blockRefs: parseBlockRefs(row.block_ids) ?? [],
  }))
}

/** By block id; a prompt that uses a block twice is listed once. */
export function buildUsedByMap(prompts: readonly PromptRefs[]): Map<string, UsedByPrompt[]> {
  const usedBy = new Map<string, UsedByPrompt[]>()
  for (const { id, name, libraryId, saveMode, blockRefs } of prompts) {
    if (saveMode !== 'dynamic') continue
    const prompt = { id, name, libraryId }
    for (const blockId of new Set(blockRefs.map((ref) => ref.blockId))) {
      const list = usedBy.get(blockId)
      if (list) list.push(prompt)
      else usedBy.set(blockId, [prompt])
    }
  }
  return usedBy
}

export function attachUsedBy<Item extends Block>(
  block: Item,
  usedBy: ReadonlyMap<string, UsedByPrompt[]>,
): Item & { usedBy: UsedByPrompt[] } {
  return { ...block, usedBy: usedBy.get(block.id) ?? [] }
}

/** The prompts whose lists name one of the blocks, of any library and in any state. */
export function promptsComposedFrom(db: DatabaseSync, blockIds: readonly string[]): string[] {
  if (blockIds.length === 0) return []
  const wanted = new Set(blockIds)
  const mayName = mayNameSql(blockIds)
  const prompts = db
    .prepare(`SELECT id, block_ids FROM prompts WHERE ${mayName.sql}`)
    .all(...mayName.params) as { id: string; block_ids: string }[]
  return prompts
    .filter((prompt) => parseBlockRefs(prompt.block_ids)?.some((ref) => wanted.has(ref.blockId)))
    .map((prompt) => prompt.id)
}

const ANY_PROMPT = { sql: 'TRUE', params: [] }

/** To look for more of them in every list takes longer than to read the lists. */
const MOST_SEARCHED = 5

/**
 * A condition that lets through every prompt whose list names one of the blocks, and few others.
 * The lists are JSON: only an id that JSON writes as it is can be found in them as plain text.
 */
function mayNameSql(blockIds: readonly string[]): { sql: string; params: string[] } {
  const canSearch =
    blockIds.length <= MOST_SEARCHED && blockIds.every((id) => /^[ !#-[\]-~]*$/.test(id))
  if (!canSearch) return { sql: 'block_ids IS NOT NULL', params: [] }
  return {
    sql: 'EXISTS (SELECT 1 FROM json_each(?) AS wanted WHERE instr(block_ids, wanted.value) > 0)',
    params: [JSON.stringify(blockIds)],
  }
}

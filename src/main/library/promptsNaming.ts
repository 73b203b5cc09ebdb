import type { DatabaseSync } from 'node:sqlite'
import { parseBlockRefs } from '../storage/storedLists.ts'

/** To look for more of them in every list takes longer than to read the lists. */
const MOST_SEARCHED = 5

/**
 * A condition that lets through every prompt whose list names one of the blocks, and few others.
 * The lists are JSON: only an id that JSON writes as it is can be found in them as plain text.
 */
export function mayNameSql(blockIds: readonly string[]): { sql: string; params: string[] } {
  const canSearch =
    blockIds.length <= MOST_SEARCHED && blockIds.every((id) => /^[ !#-[\]-~]*$/.test(id))
  if (!canSearch) return { sql: 'block_ids IS NOT NULL', params: [] }
  return {
    sql: 'EXISTS (SELECT 1 FROM json_each(?) AS wanted WHERE instr(block_ids, wanted.value) > 0)',
    params: [JSON.stringify(blockIds)],
  }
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

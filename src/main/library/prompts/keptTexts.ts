/**
 * One's own prompts may use blocks of any library. When a library leaves this computer, they keep
 * its texts, as blocks of their own.
 */

import { createHash } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { type Block, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { IN_JSON_IDS } from '../../storage/conditions.ts'
import { type PromptRow, rowToBlock } from '../../storage/records.ts'
import { parseBlockRefs } from '../../storage/storedLists.ts'
import { assertCanWrite } from '../../storage/writeRules.ts'
import { addBlock } from '../blocks/blockRows.ts'
import { newEmbeddedBlock } from '../blocks/embeddedBlocks.ts'
import { blockRefsJson, toStoredPrompt } from './promptRows.ts'
import { saveChangedPrompt } from './promptSaves.ts'

/** One's own prompts that use blocks of the library, by name. */
export function ownPromptsUsing(
  db: DatabaseSync,
  libraryId: string,
): { id: string; name: string }[] {
  return promptsWithBlocks(db, libraryId)
    .filter(({ row }) => row.deleted_at === null)
    .map(({ row: { id, name } }) => ({ id, name }))
}

/** Inside the transaction that takes the library away. */
export function keepTextsOf(db: DatabaseSync, libraryId: string) {
  const prompts = promptsWithBlocks(db, libraryId)
  if (prompts.length === 0) return
  assertCanWrite(db, PERSONAL_LIBRARY_ID)
  const now = new Date().toISOString()
  for (const { row, blocks } of prompts) {
    const prompt = toStoredPrompt(row)
    const own = new Map<string, string>()
    for (const block of blocks) {
      const id = ownId(prompt.id, block.id)
      own.set(block.id, id)
      if (db.prepare('SELECT 1 FROM blocks WHERE id = ?').get(id)) continue
      addBlock(db, { ...newEmbeddedBlock(prompt, block, now), id })
      // It comes back with its prompt.
      db.prepare('UPDATE blocks SET deleted_at = ? WHERE id = ?').run(row.deleted_at, id)
    }
    const refs = parseBlockRefs(prompt.blocksJson) ?? []
    const blocksJson = blockRefsJson(
      refs.map((ref) => ({ ...ref, blockId: own.get(ref.blockId) ?? ref.blockId })),
    )
    const change = { files: null, movesTime: true, makesVersion: true }
    saveChangedPrompt(db, { ...prompt, blocksJson }, prompt, change, now)
  }
}

type FoundPrompt = { row: PromptRow & { deleted_at: string | null }; blocks: Block[] }

/** Deleted prompts too, which can be restored. */
function promptsWithBlocks(db: DatabaseSync, libraryId: string): FoundPrompt[] {
  const rows = db
    .prepare(`
      SELECT * FROM prompts
      WHERE workspace_id = ? AND save_mode = 'dynamic' AND block_ids IS NOT NULL ORDER BY name`)
    .all(PERSONAL_LIBRARY_ID) as FoundPrompt['row'][]
  const used = db.prepare(`
    SELECT * FROM blocks WHERE workspace_id = ? AND deleted_at IS NULL AND id ${IN_JSON_IDS}`)
  return rows.flatMap((row) => {
    const ids = (parseBlockRefs(row.block_ids) ?? []).map((ref) => ref.blockId)
    const blocks = used
      .all(libraryId, JSON.stringify(ids))
      .map(rowToBlock)
      .filter((block) => !block.unreadable)
    return blocks.length > 0 ? { row, blocks } : []
  })
}

/** The same on all computers of the person, each of which may have had the library. */
function ownId(promptId: string, blockId: string): string {
  const hash = createHash('sha256').update(`${promptId} ${blockId}`).digest('hex')
  return hash.slice(0, 32).replace(/(.{8})(.{4})(.{4})(.{4})(.{12})/, '$1-$2-$3-$4-$5')
}

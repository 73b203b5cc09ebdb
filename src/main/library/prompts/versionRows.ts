/**
 * The versions of a prompt as they are stored, with those that only its own blocks know of: in a
 * team, somebody else's edit of such a block arrives as a version of the block alone.
 */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { thisDeviceId } from '../../storage/device.ts'
import type { PromptVersionRow } from '../../storage/versionRecords.ts'

type BlockEdit = Pick<
  PromptVersionRow,
  'id' | 'ai_run_id' | 'ai_provider' | 'ai_model' | 'author_id' | 'via' | 'created_at'
> & { block_id: string }

/** What one save changes has times that differ by a little: first the blocks, then the prompt. */
const SAVE_MS = 250

/** The newest first. */
export function promptVersionRows(
  db: DatabaseSync,
  promptId: string,
  libraryId: string,
): PromptVersionRow[] {
  const rows = db
    .prepare(`
      SELECT prompt_versions.*, prompts.format FROM prompt_versions
      JOIN prompts ON prompts.id = prompt_id
      WHERE prompt_id = ? AND workspace_id = ?
      ORDER BY prompt_versions.created_at DESC, prompt_versions.rowid DESC`)
    .all(promptId, libraryId) as PromptVersionRow[]
  // One's own computers send each other the versions themselves.
  return libraryId === PERSONAL_LIBRARY_ID ? rows : withOthersEdits(rows, othersEdits(db, promptId))
}

function withOthersEdits(
  rows: readonly PromptVersionRow[],
  edits: readonly BlockEdit[],
): PromptVersionRow[] {
  const history: PromptVersionRow[] = []
  const ofBlocks = new Set<PromptVersionRow>()
  /** The last one goes where it is only a part of the same save. */
  function add(row: PromptVersionRow) {
    const last = history.at(-1)
    if (last && ofBlocks.has(last) && isOneSave(last, row)) history.pop()
    history.push(row)
  }
  function addEdit({ block_id: blockId, ...origin }: BlockEdit) {
    const last = history.at(-1)
    if (!last?.block_ids?.includes(blockId)) return
    const row = { ...last, ...origin, files: null, embedded_blocks: null }
    add(row)
    ofBlocks.add(row)
  }

  let next = 0
  for (const row of rows.toReversed()) {
    while (edits[next]?.created_at <= row.created_at) addEdit(edits[next++])
    add(row)
  }
  for (const edit of edits.slice(next)) addEdit(edit)
  return history.toReversed()
}

/** The oldest first. With its first version, a block has only arrived here. */
function othersEdits(db: DatabaseSync, promptId: string): BlockEdit[] {
  return db
    .prepare(`
      SELECT version.id, block_id, ai_run_id, ai_provider, ai_model, author_id, via,
        version.created_at
      FROM block_versions version JOIN blocks ON blocks.id = block_id
      WHERE scoped_to_prompt_id = ? AND author_id <> ? AND EXISTS (
        SELECT 1 FROM block_versions WHERE block_id = blocks.id AND created_at < version.created_at)
      ORDER BY version.created_at, version.rowid`)
    .all(promptId, thisDeviceId(db)) as BlockEdit[]
}

type Saved = Pick<PromptVersionRow, 'author_id' | 'created_at'>

function isOneSave(first: Saved, last: Saved): boolean {
  const passed = Date.parse(last.created_at) - Date.parse(first.created_at)
  return first.author_id === last.author_id && passed >= 0 && passed < SAVE_MS
}

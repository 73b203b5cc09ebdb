/**
 * The versions of a prompt as they are stored, with those that only its own blocks know of: in a
 * team, somebody else's edit of such a block arrives as a version of the block alone.
 */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { IN_JSON_IDS } from '../../storage/conditions.ts'
import { thisDeviceId } from '../../storage/device.ts'
import type { PromptVersionRow } from '../../storage/versionRecords.ts'

type Saved = Pick<PromptVersionRow, 'author_id' | 'created_at'>
type ListVersion = Saved & Pick<PromptVersionRow, 'block_ids'>
type BlockEdit = Saved &
  Pick<PromptVersionRow, 'id' | 'ai_run_id' | 'ai_provider' | 'ai_model' | 'via'> & {
    block_id: string
    prompt_id: string
  }

/** What one save changes has times that differ by a little: first the blocks, then the prompt. */
const SAVE_MS = 250

const SELECT_VERSIONS = `
  SELECT prompt_versions.*, prompts.format FROM prompt_versions
  JOIN prompts ON prompts.id = prompt_id WHERE prompt_id = ? AND workspace_id = ?`

/** Without the texts of all others, unless it is one that only a block of the prompt knows of. */
export function promptVersionRow(
  db: DatabaseSync,
  promptId: string,
  libraryId: string,
  versionId: string,
): PromptVersionRow | undefined {
  const row = db
    .prepare(`${SELECT_VERSIONS} AND prompt_versions.id = ?`)
    .get(promptId, libraryId, versionId) as PromptVersionRow | undefined
  return row ?? promptVersionRows(db, promptId, libraryId).find(({ id }) => id === versionId)
}

/** The newest first. */
export function promptVersionRows(
  db: DatabaseSync,
  promptId: string,
  libraryId: string,
): PromptVersionRow[] {
  const rows = db
    .prepare(`
      ${SELECT_VERSIONS}
      ORDER BY prompt_versions.created_at DESC, prompt_versions.rowid DESC`)
    .all(promptId, libraryId) as PromptVersionRow[]
  // One's own computers send each other the versions themselves.
  if (libraryId === PERSONAL_LIBRARY_ID) return rows
  return withOthersEdits(rows, othersEdits(db, [promptId]).get(promptId) ?? [])
}

/** How many versions those of the prompts have that such edits belong to; null for all prompts. */
export function countWithOthersEdits(
  db: DatabaseSync,
  promptIds: readonly string[] | null,
): Map<string, number> {
  const edits = othersEdits(db, promptIds)
  const versions = db
    .prepare(`
      SELECT prompt_id, author_id, created_at, block_ids FROM prompt_versions
      WHERE prompt_id ${IN_JSON_IDS} ORDER BY created_at DESC, rowid DESC`)
    .all(JSON.stringify([...edits.keys()])) as (ListVersion & { prompt_id: string })[]
  return new Map(
    Array.from(
      Map.groupBy(versions, (version) => version.prompt_id),
      ([id, rows]) => [id, withOthersEdits(rows, edits.get(id) ?? []).length],
    ),
  )
}

function withOthersEdits<Row extends ListVersion>(
  rows: readonly Row[],
  edits: readonly BlockEdit[],
): Row[] {
  const history: Row[] = []
  const ofBlocks = new Set<Row>()
  /** The last one goes where it is only a part of the same save. */
  function add(row: Row) {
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

/** By prompt, the oldest first. With its first version, a block has only arrived here. */
function othersEdits(
  db: DatabaseSync,
  promptIds: readonly string[] | null,
): Map<string, BlockEdit[]> {
  const isAsked = promptIds
    ? IN_JSON_IDS
    : `IS NOT NULL AND workspace_id <> '${PERSONAL_LIBRARY_ID}'`
  const edits = db
    .prepare(`
      SELECT scoped_to_prompt_id AS prompt_id, version.id, block_id, ai_run_id, ai_provider,
        ai_model, author_id, via, version.created_at
      FROM block_versions version JOIN blocks ON blocks.id = block_id
      WHERE scoped_to_prompt_id ${isAsked} AND author_id <> ? AND EXISTS (
        SELECT 1 FROM block_versions WHERE block_id = blocks.id AND created_at < version.created_at)
      ORDER BY version.created_at, version.rowid`)
    .all(...(promptIds ? [JSON.stringify(promptIds)] : []), thisDeviceId(db)) as BlockEdit[]
  return Map.groupBy(edits, (edit) => edit.prompt_id)
}

function isOneSave(first: Saved, last: Saved): boolean {
  const passed = Date.parse(last.created_at) - Date.parse(first.created_at)
  return first.author_id === last.author_id && passed >= 0 && passed < SAVE_MS
}

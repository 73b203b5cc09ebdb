/**
 * One's own prompts may use blocks of any library. When a library leaves this computer, they keep
 * its texts, as blocks of their own.
 */

import { createHash } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { type Block, type BlockRef, PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { getDb } from '../../storage/database.ts'
import { encryptString } from '../../storage/encryption.ts'
import { type PromptRow, rowToBlock } from '../../storage/records.ts'
import { parseBlockRefs } from '../../storage/storedLists.ts'
import type { Steps } from '../../storage/transactions.ts'
import type { PromptVersionRow } from '../../storage/versionRecords.ts'
import { assertCanWrite } from '../../storage/writeRules.ts'
import { addBlock, wordsChanged } from '../blocks/blockRows.ts'
import { blockAt, newEmbeddedBlock } from '../blocks/embeddedBlocks.ts'
import { goneAmong } from '../blocks/missingBlocks.ts'
import { blockRefsJson, toStoredPrompt } from './promptRows.ts'
import { saveChangedPrompt } from './promptSaves.ts'
import { readVersion } from './promptVersions.ts'

/** One's own prompts that use blocks of the library, by name. */
export function ownPromptsUsing(libraryId: string): { id: string; name: string }[] {
  const db = getDb()
  const blocksIn = readerOfBlocks(db, libraryId)
  return ownPrompts(db)
    .filter((row) => row.deleted_at === null && blocksIn(row.block_ids).length > 0)
    .map(({ id, name }) => ({ id, name }))
}

/** Inside the transaction that takes the library away, or `only` some of its blocks. */
export function* keepTextsOf(
  db: DatabaseSync,
  libraryId: string,
  only?: ReadonlySet<string>,
): Steps<void> {
  const blocksIn = readerOfBlocks(db, libraryId, only)
  yield* keepInPrompts(db, blocksIn)
  yield* keepInVersions(db, blocksIn)
}

function* keepInPrompts(db: DatabaseSync, blocksIn: BlocksIn): Steps<void> {
  const now = new Date().toISOString()
  for (const row of ownPrompts(db)) {
    yield
    const blocks = blocksIn(row.block_ids)
    if (blocks.length === 0) continue
    assertCanWrite(db, PERSONAL_LIBRARY_ID)
    const prompt = toStoredPrompt(row)
    const own = new Map<string, string>()
    for (const block of blocks) {
      const id = keptId(db, prompt.id, row.deleted_at, block)
      own.set(block.id, id)
      if (db.prepare('SELECT 1 FROM blocks WHERE id = ?').get(id)) continue
      const added = { ...newEmbeddedBlock(prompt, block, now), id }
      addBlock(db, added, null, ownId(id, 'version'))
      // It comes back with its prompt.
      db.prepare('UPDATE blocks SET deleted_at = ? WHERE id = ?').run(row.deleted_at, id)
    }
    const blocksJson = blockRefsJson(withOwn(parseBlockRefs(prompt.blocksJson) ?? [], own))
    const versionId = ownId(prompt.id, `${prompt.updatedAt} ${blocksJson}`)
    const change = { files: null, movesTime: true, makesVersion: true, versionId }
    saveChangedPrompt(db, { ...prompt, blocksJson }, prompt, change, now)
  }
}

/** An older version brings them back with it, also those that the prompt has no more use for. */
function* keepInVersions(db: DatabaseSync, blocksIn: BlocksIn): Steps<void> {
  const versions = db
    .prepare(`
      SELECT versions.id, versions.block_ids AS blocksJson, deleted_at AS deletedAt
      FROM prompt_versions AS versions JOIN prompts ON prompts.id = prompt_id
      WHERE versions.save_mode = 'dynamic' AND versions.block_ids IS NOT NULL AND workspace_id = ?`)
    .all(PERSONAL_LIBRARY_ID) as { id: string; blocksJson: string; deletedAt: string | null }[]
  const readRow = db.prepare(`
    SELECT prompt_versions.*, prompts.format FROM prompt_versions
    JOIN prompts ON prompts.id = prompt_id WHERE prompt_versions.id = ?`)
  const update = db.prepare(
    'UPDATE prompt_versions SET block_ids = ?, embedded_blocks = ? WHERE id = ?',
  )
  for (const { id: versionId, blocksJson, deletedAt } of versions) {
    yield
    const blocks = blocksIn(blocksJson)
    if (blocks.length === 0) continue
    const version = readVersion(db, readRow.get(versionId) as PromptVersionRow)
    if (version.unreadable) continue
    const kept = new Map(version.embeddedBlocks?.map((words) => [words.id, words]))
    const own = new Map<string, string>()
    for (const now of blocks) {
      // Since then, it may have got other words.
      const then = now.updatedAt > version.createdAt && blockAt(db, now.id, version.createdAt)
      const block = { ...now, ...then }
      const { id, name, type, content, tags } = block
      const newId = keptId(db, version.promptId, deletedAt, block)
      own.set(id, newId)
      kept.set(newId, { id: newId, name, type, content, tags })
    }
    const next = withOwn(parseBlockRefs(blocksJson) ?? [], own)
    const embeddedBlocks = next.flatMap(({ blockId }) => kept.get(blockId) ?? [])
    update.run(blockRefsJson(next), encryptString(JSON.stringify(embeddedBlocks)), versionId)
  }
}

function withOwn(refs: readonly BlockRef[], own: ReadonlyMap<string, string>): BlockRef[] {
  return refs.map((ref) => ({ ...ref, blockId: own.get(ref.blockId) ?? ref.blockId }))
}

/** Deleted ones too, which can be restored. */
function ownPrompts(db: DatabaseSync) {
  return db
    .prepare(`
      SELECT * FROM prompts
      WHERE workspace_id = ? AND save_mode = 'dynamic' AND block_ids IS NOT NULL ORDER BY name`)
    .all(PERSONAL_LIBRARY_ID) as (PromptRow & { deleted_at: string | null })[]
}

type BlocksIn = (blocksJson: string | null) => Block[]

/** Gives those blocks of a stored list that are the library's and can be read. */
function readerOfBlocks(db: DatabaseSync, libraryId: string, only?: ReadonlySet<string>): BlocksIn {
  const select = db.prepare(
    'SELECT * FROM blocks WHERE id = ? AND workspace_id = ? AND deleted_at IS NULL',
  )
  const found = new Map<string, Block | null>()
  const readBlock = (id: string): Block | null => {
    if (!found.has(id)) {
      const row = !only || only.has(id) ? select.get(id, libraryId) : undefined
      const block = row ? rowToBlock(row) : null
      found.set(id, block?.unreadable ? null : block)
    }
    return found.get(id)!
  }
  return (blocksJson) =>
    (parseBlockRefs(blocksJson) ?? []).flatMap((ref) => readBlock(ref.blockId) ?? [])
}

/**
 * Where the prompt keeps these words. It may have kept others of the same block before, and nobody knows what
 * has become of those since.
 */
function keptId(
  db: DatabaseSync,
  promptId: string,
  deletedAt: string | null,
  block: Block,
): string {
  const select = db.prepare('SELECT * FROM blocks WHERE id = ?')
  for (let id = ownId(promptId, block.id); ; id = ownId(promptId, id)) {
    const row = select.get(id)
    if (!row && goneAmong(db, [id]).length === 0) return id
    if (row?.scoped_to_prompt_id !== promptId || row.deleted_at !== deletedAt) continue
    const kept = rowToBlock(row)
    if (!kept.unreadable && !wordsChanged(kept, block)) return id
  }
}

/** The same on all computers of the person, each of which may have had the library. */
function ownId(ownerId: string, id: string): string {
  const hash = createHash('sha256').update(`${ownerId} ${id}`).digest('hex')
  return hash.slice(0, 32).replace(/(.{8})(.{4})(.{4})(.{4})(.{12})/, '$1-$2-$3-$4-$5')
}

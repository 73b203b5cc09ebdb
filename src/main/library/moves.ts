/**
 * Moves between libraries. What belongs to an item goes with it: comments, expected outputs, one's
 * own stars, versions, files and the blocks embedded in a prompt. A move that would leave something
 * composed across libraries is refused as a whole.
 */

import type { DatabaseSync } from 'node:sqlite'
import { AppError } from '../../shared/errors.ts'
import type { Block, EntityType, Library, Prompt } from '../../shared/items.ts'
import { IN_JSON_IDS } from '../storage/conditions.ts'
import { getDb } from '../storage/database.ts'
import { LibraryRuleError } from '../storage/libraries.ts'
import { rowToBlock } from '../storage/records.ts'
import { wasEverChanged } from '../storage/remembered/clocks.ts'
import { stampRow } from '../storage/transactions.ts'
import { assertCanWrite } from '../storage/writeRules.ts'
import { captureBlockVersion } from './blocks/blockRows.ts'
import { getBlock } from './blocks/blocks.ts'
import { noteComing } from './comings.ts'
import { assertAttachmentFitsLibrary } from './expectedOutputs.ts'
import { assertFolderInLibrary, forgetEarlyFolder, withItemTransaction } from './folders.ts'
import { embeddedBlockIds } from './itemState.ts'
import { libraryOfItem } from './libraryOfItem.ts'
import {
  crossLibraryBlocks,
  type ItemSummary,
  namesOf,
  promptsBrokenByBlockMove,
  refuseCrossLibrary,
} from './prompts/crossLibrary.ts'
import { findStoredPrompt, type StoredPrompt, usedRefs } from './prompts/promptRows.ts'
import { getPrompt } from './prompts/prompts.ts'
import { capturePromptVersion } from './prompts/promptVersionCapture.ts'
import { assertPromptSetLinksStay } from './prompts/setSteps.ts'
import { linkedDocuments, linkingSkills, moveFiles } from './prompts/skillFileStore.ts'
import { timeOfEdit } from './timeOfEdit.ts'

type MoveOptions = {
  /** Comments and expected outputs stay in the library that the item leaves, until it comes back. */
  withoutRemarks?: boolean | undefined
}

/** Null when there is no such block. */
export function moveBlock(
  id: string,
  targetId: string,
  folderId: string | null = null,
  options: MoveOptions = {},
): Block | null {
  const db = getDb()
  const sourceId = libraryOfItem('block', id)
  const block = sourceId === null ? null : getBlock(id, sourceId)
  if (!block) return null
  assertIsNoPart(db, id)
  const now = new Date().toISOString()

  withItemTransaction(db, () => {
    const target = openTarget(db, 'block', block.libraryId, targetId, folderId)
    assertPromptsKeepBlock(db, block, targetId)
    if (!options.withoutRemarks) assertAttachmentsFitLibrary(db, target, { block: [id] })
    moveBlockRow(db, id, targetId, folderId, now, options)
    captureBlockVersion(db, id, block, now)
  })
  return getBlock(id, targetId)
}

type PromptMove = { prompt: Prompt; movedBlocks: { id: string; name: string }[] }

type PromptMoveOptions = MoveOptions & {
  /** Takes along the blocks that the prompt could not use from its new library. */
  includeBlocks?: boolean
  /** The prompts that move in the same transaction: what they share goes with them. */
  together?: readonly string[]
}

/** Null when there is no such prompt. */
export function movePrompt(
  id: string,
  targetId: string,
  folderId: string | null = null,
  options: PromptMoveOptions = {},
): PromptMove | null {
  const db = getDb()
  const sourceId = libraryOfItem('prompt', id)
  const prompt = sourceId === null ? null : findStoredPrompt(db, id, sourceId)
  if (!prompt) return null
  const now = new Date().toISOString()
  const { includeBlocks = false, withoutRemarks } = options
  const together = new Set([id, ...(options.together ?? [])])

  return withItemTransaction(db, () => {
    const target = openTarget(db, 'prompt', prompt.libraryId, targetId, folderId)
    assertLinksStay(db, prompt, together)
    const embedded = embeddedBlockIds(db, [id])
    const taken = blocksToTakeAlong(db, prompt, embedded, target, { includeBlocks, together })
    const blockIds = [...embedded, ...taken.map((block) => block.id)]
    if (!withoutRemarks) assertAttachmentsFitLibrary(db, target, { prompt: [id], block: blockIds })

    for (const block of taken) {
      const row = moveBlockRow(db, block.id, targetId, null, now, options)
      captureBlockVersion(db, block.id, row, now)
    }
    for (const blockId of embedded) moveBlockRow(db, blockId, targetId, folderId, now, options)
    movePromptRow(db, prompt, targetId, folderId, now, options)
    capturePromptVersion(db, id, prompt, now)
    return {
      prompt: getPrompt(id, targetId)!,
      movedBlocks: taken.map(({ id, name }) => ({ id, name })),
    }
  })
}

/**
 * Why an item can't go to another library, if it can't: a person is told before they are asked anything.
 * `together`: the prompts that move, itself among them.
 */
export function refusalOfMove(
  { entityType, id }: { entityType: EntityType; id: string },
  targetId: string,
  together: ReadonlySet<string>,
): string | null {
  const db = getDb()
  const libraryId = libraryOfItem(entityType, id)
  if (libraryId === null || libraryId === targetId) return null
  try {
    if (entityType === 'block') {
      const block = getBlock(id, libraryId)
      if (block) assertPromptsKeepBlock(db, block, targetId, together)
      return null
    }
    const prompt = findStoredPrompt(db, id, libraryId)
    if (!prompt) return null
    assertLinksStay(db, prompt, together)
    for (const block of crossLibraryBlocks(db, targetId, usedRefs(prompt))) {
      assertPromptsKeepBlock(db, block, targetId, together)
    }
    return null
  } catch (error) {
    if (!(error instanceof AppError)) throw error
    const wayOut = entityType === 'prompt' && WAYS_OUT.get(error.code)
    return wayOut ? `${error.message} ${wayOut}` : error.message
  }
}

const MOVE_TOGETHER = 'Or select all of them, and move them together.'
const WAYS_OUT = new Map<string | undefined, string>([
  ['PROMPT_SET_LINK', MOVE_TOGETHER],
  ['SKILL_FILE_LINK', MOVE_TOGETHER],
  [
    'CROSS_LIBRARY_REF',
    'Or open each prompt that you move in Build, and choose "Convert to embedded block" on the card.',
  ],
])

/** The checks that every move begins with, in the order in which their refusals are told. */
function openTarget(
  db: DatabaseSync,
  kind: EntityType,
  sourceId: string,
  targetId: string,
  folderId: string | null,
): Library {
  assertCanWrite(db, sourceId)
  const target = assertCanWrite(db, targetId)
  assertFolderInLibrary(db, folderId, targetId)
  if (sourceId === targetId) {
    throw new LibraryRuleError(409, `This ${kind} is already in that library.`, 'SAME_LIBRARY')
  }
  return target
}

function assertIsNoPart(db: DatabaseSync, blockId: string) {
  const embedded = db.prepare(
    'SELECT 1 FROM blocks WHERE id = ? AND scoped_to_prompt_id IS NOT NULL',
  )
  if (!embedded.get(blockId)) return
  throw new LibraryRuleError(
    409,
    'This block is part of a prompt. Move the prompt and the block goes with it.',
    'EMBEDDED_BLOCK',
  )
}

/** `together`: the prompts that take the block along. */
function assertPromptsKeepBlock(
  db: DatabaseSync,
  { id, name, libraryId }: ItemSummary,
  targetId: string,
  together: ReadonlySet<string> = new Set(),
) {
  const prompts = promptsBrokenByBlockMove(db, id, targetId, together)
  if (prompts.length === 0) return
  const one = prompts.length === 1
  const [aPrompt, its, that] = one
    ? ['a prompt', 'its', 'that prompt']
    : ['prompts', 'their', 'those prompts']
  const [used, orMove] = together.size === 0 ? ['used', `, or move ${that} too`] : ['also used', '']
  refuseCrossLibrary(
    db,
    `"${name}" is ${used} by ${aPrompt} that can only use blocks from ${its} own library: ${namesOf(prompts)}. Take it out of ${that} first${orMove}.`,
    [{ id, name, libraryId }],
    prompts,
  )
}

/** The prompt's blocks that have to come with it, each checked. */
function blocksToTakeAlong(
  db: DatabaseSync,
  prompt: StoredPrompt,
  embedded: readonly string[],
  target: Library,
  { includeBlocks, together }: { includeBlocks: boolean; together: ReadonlySet<string> },
): ItemSummary[] {
  const shared = usedRefs(prompt).filter((ref) => !embedded.includes(ref.blockId))
  const blocks = crossLibraryBlocks(db, target.id, shared)
  if (blocks.length > 0 && !includeBlocks) {
    const [aBlock, that, it] =
      blocks.length === 1 ? ['a block', 'that block', 'it'] : ['blocks', 'those blocks', 'them']
    refuseCrossLibrary(
      db,
      `This prompt uses ${aBlock} from another library: ${namesOf(blocks)}. A prompt in "${target.name}" can only use blocks from "${target.name}". Move ${that} too, or take ${it} out of the prompt first.`,
      blocks,
    )
  }
  for (const block of blocks) {
    assertPromptsKeepBlock(db, block, target.id, together)
    assertCanWrite(db, block.libraryId)
    assertIsNoPart(db, block.id)
  }
  return blocks
}

/** What links prompts to each other holds within a library only. */
function assertLinksStay(db: DatabaseSync, prompt: StoredPrompt, together: ReadonlySet<string>) {
  assertSkillLinksStay(db, prompt.id, prompt.name, together)
  assertPromptSetLinksStay(
    db,
    { ...prompt, workspace_id: prompt.libraryId, prompt_ids: prompt.stepsJson },
    together,
  )
}

/** A Skill and the documents that its files link to live in one library. */
function assertSkillLinksStay(
  db: DatabaseSync,
  promptId: string,
  name: string,
  together: ReadonlySet<string>,
) {
  const staying = (prompts: readonly { id: string; name: string }[]) =>
    prompts.filter((prompt) => !together.has(prompt.id))
  const documents = staying(linkedDocuments(db, promptId))
  if (documents.length > 0) {
    const [ofDocuments, links] =
      documents.length === 1 ? ['a document', 'the link'] : ['documents', 'the links']
    throw skillLinkError(
      `"${name}" links to ${ofDocuments} in its library: ${namesOf(documents)}. A Skill can only link to documents in its own library. Take ${links} out of the Skill first.`,
    )
  }
  const skills = staying(linkingSkills(db, promptId))
  if (skills.length > 0) {
    const [fromSkills, those] =
      skills.length === 1 ? ['a Skill', 'that Skill'] : ['Skills', 'those Skills']
    throw skillLinkError(
      `"${name}" is linked from ${fromSkills}: ${namesOf(skills)}. A Skill can only link to documents in its own library. Take the link out of ${those} first.`,
    )
  }
}

function skillLinkError(message: string): LibraryRuleError {
  return new LibraryRuleError(409, message, 'SKILL_FILE_LINK')
}

/** The largest attachment decides. */
function assertAttachmentsFitLibrary(
  db: DatabaseSync,
  target: Library,
  items: Partial<Record<EntityType, readonly string[]>>,
) {
  const largest = db.prepare(`
    SELECT max(attachment_size) AS bytes FROM expected_outputs
    WHERE entity_type = ? AND entity_id ${IN_JSON_IDS}`)
  for (const [kind, ids] of Object.entries(items)) {
    assertAttachmentFitsLibrary(target, Number(largest.get(kind, JSON.stringify(ids))?.bytes))
  }
}

/** Gives the block as it was moved. A favourite is a mark of the library that it leaves. */
function moveBlockRow(
  db: DatabaseSync,
  id: string,
  targetId: string,
  folderId: string | null,
  now: string,
  options: MoveOptions,
): Block {
  noteComing(db, targetId, { kind: 'block', id }, now)
  // A deleted one may go along, too.
  const before = db.prepare('SELECT workspace_id, updated_at FROM blocks WHERE id = ?').get(id)!
  const libraryId = String(before.workspace_id)
  const row = db
    .prepare(`
      UPDATE blocks SET workspace_id = ?, folder_id = ?, favorite = 0, updated_at = ? WHERE id = ?
      RETURNING *`)
    .get(targetId, folderId, timeOfEdit(String(before.updated_at), now), id)
  moveItemDependents(db, { kind: 'block', id, libraryId }, targetId, options)
  stampRow(db, 'blocks', id)
  return rowToBlock(row!)
}

function movePromptRow(
  db: DatabaseSync,
  { id, libraryId, updatedAt }: StoredPrompt,
  targetId: string,
  folderId: string | null,
  now: string,
  options: MoveOptions,
) {
  noteComing(db, targetId, { kind: 'prompt', id }, now)
  db.prepare(`
    UPDATE prompts SET workspace_id = ?, folder_id = ?, favorite = 0, updated_at = ?
    WHERE id = ?`).run(targetId, folderId, timeOfEdit(updatedAt, now), id)
  moveItemDependents(db, { kind: 'prompt', id, libraryId }, targetId, options)
  moveFiles(db, id, targetId)
  stampRow(db, 'prompts', id)
}

function moveItemDependents(
  db: DatabaseSync,
  { kind, id, libraryId }: { kind: EntityType; id: string; libraryId: string },
  targetId: string,
  { withoutRemarks = false }: MoveOptions,
) {
  // It may have lain in a folder of this library before, and had other marks there.
  forgetEarlyFolder(db, kind, id, targetId)
  for (const mark of ['favorite', 'rating'] as const) {
    if (![mark, kind].some((known) => wasEverChanged(db, targetId, { kind: known, id }))) continue
    db.prepare(`
      INSERT INTO sync_outbox (library_id, kind, item_id, op, created_at)
      SELECT id, ?, ?, 'upsert', ? FROM libraries WHERE id = ? AND location IS NOT NULL`).run(
      ...[mark, id, new Date().toISOString(), targetId],
    )
  }
  const ofItem = 'entity_type = ? AND entity_id = ?'
  if (withoutRemarks) return
  for (const table of ['notes', 'expected_outputs']) {
    // What once stayed behind in a third library isn't for this one either.
    db.prepare(`UPDATE ${table} SET workspace_id = ? WHERE ${ofItem} AND workspace_id = ?`).run(
      targetId,
      kind,
      id,
      libraryId,
    )
  }
}

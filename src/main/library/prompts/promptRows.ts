/** Prompts as the table holds them, for the operations that write them. */

import type { DatabaseSync } from 'node:sqlite'
import type { BlockRef, PromptFormat, SaveMode } from '../../../shared/items.ts'
import {
  encryptNullable,
  readNullable,
  UNREADABLE,
  type Unreadable,
} from '../../storage/encryption.ts'
import {
  isTextLost,
  type PromptRow,
  readSkill,
  rowCategory,
  rowFormat,
  skillJson,
} from '../../storage/records.ts'
import { insertRow, updateRow } from '../../storage/rows.ts'
import { parseBlockRefs, parseTags } from '../../storage/storedLists.ts'
import { assertReadable } from '../unreadable.ts'

/**
 * A prompt's row with its texts decrypted. The lists of blocks and steps and the Skill fields
 * stay the JSON that is stored: a save compares these texts to see what has changed.
 */
export type StoredPrompt = {
  id: string
  libraryId: string
  format: PromptFormat
  name: string
  description: string
  promptType: string
  category: string
  tags: string[]
  saveMode: SaveMode
  staticText: string | Unreadable | null
  blocksJson: string | null
  stepsJson: string | null
  skillJson: string | null
  folderId: string | null
  maxCharCount: number | null
  rating: number | null
  favorite: boolean
  createdAt: string
  updatedAt: string
}

/** Null when the library has no such prompt, or only a deleted one. */
export function findStoredPrompt(
  db: DatabaseSync,
  id: string,
  libraryId: string,
): StoredPrompt | null {
  const row = db
    .prepare('SELECT * FROM prompts WHERE id = ? AND workspace_id = ? AND deleted_at IS NULL')
    .get(id, libraryId)
  return row ? toStoredPrompt(row as PromptRow) : null
}

export function toStoredPrompt(row: PromptRow): StoredPrompt {
  return {
    id: row.id,
    libraryId: row.workspace_id,
    format: rowFormat(row),
    name: row.name,
    description: row.description,
    promptType: row.prompt_type,
    category: rowCategory(row),
    tags: parseTags(row.tags),
    saveMode: row.save_mode,
    staticText: readNullable(row.static_text),
    blocksJson: row.block_ids,
    stepsJson: row.prompt_ids,
    skillJson: skillJson(readSkill(row.skill)),
    folderId: row.folder_id,
    maxCharCount: row.max_char_count,
    rating: row.rating,
    favorite: row.favorite !== 0,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

/** The blocks that a prompt is built from. What a text has kept of an earlier list doesn't count. */
export function usedRefs({ saveMode, blocksJson }: StoredPrompt): BlockRef[] {
  return (saveMode === 'dynamic' && parseBlockRefs(blocksJson)) || []
}

export function isUnreadable({
  saveMode,
  staticText,
  blocksJson,
}: Pick<StoredPrompt, 'saveMode' | 'staticText' | 'blocksJson'>): boolean {
  return isTextLost(saveMode, staticText, blocksJson)
}

/**
 * Keeps a damaged text until that of a version replaces it. Readers were given none, so a save
 * that brings none, or an empty one, leaves it as it is.
 */
export function keepUnreadable(db: DatabaseSync, next: StoredPrompt, stored: StoredPrompt) {
  if (!isUnreadable(stored)) return
  const text = textOf(next)
  if (next.saveMode === stored.saveMode) {
    if (!text || text === '[]' || text === textOf(stored)) {
      next.staticText = stored.staticText
      next.blocksJson = stored.blocksJson
      return
    }
    const isKnown = db
      .prepare('SELECT static_text, block_ids FROM prompt_versions WHERE prompt_id = ?')
      .all(stored.id)
      .some((row) => {
        const version = row as Pick<PromptRow, 'static_text' | 'block_ids'>
        const staticText = readNullable(version.static_text)
        return text === textOf({ ...next, staticText, blocksJson: version.block_ids })
      })
    if (isKnown) return
  }
  assertReadable({ name: stored.name, unreadable: true })
}

/** The text of a static prompt; for a dynamic one its list of blocks, in one form for one list. */
function textOf({ saveMode, staticText, blocksJson }: StoredPrompt): string | Unreadable | null {
  if (saveMode === 'static') return staticText
  return blockRefsJson(parseBlockRefs(blocksJson)) ?? blocksJson
}

export function insertPromptRow(db: DatabaseSync, prompt: StoredPrompt) {
  const { id, libraryId, format, createdAt } = prompt
  insertRow(db, 'prompts', {
    id,
    workspace_id: libraryId,
    format,
    created_at: createdAt,
    ...changeableColumns(prompt, null),
  })
}

/** `stored` is what the row holds so far. */
export function updatePromptRow(db: DatabaseSync, prompt: StoredPrompt, stored: StoredPrompt) {
  updateRow(db, 'prompts', prompt.id, changeableColumns(prompt, stored))
}

/**
 * A text that stays the same keeps its stored form: encrypted anew it would look changed,
 * and be sent to the library's other computers.
 */
function changeableColumns(prompt: StoredPrompt, stored: StoredPrompt | null) {
  const { staticText, skillJson } = prompt
  return {
    name: prompt.name,
    description: prompt.description,
    prompt_type: prompt.promptType,
    category: prompt.category,
    tags: JSON.stringify(prompt.tags),
    save_mode: prompt.saveMode,
    ...(staticText !== stored?.staticText &&
      staticText !== UNREADABLE && { static_text: encryptNullable(staticText) }),
    block_ids: prompt.blocksJson,
    prompt_ids: prompt.stepsJson,
    ...(skillJson !== stored?.skillJson && { skill: encryptNullable(skillJson) }),
    folder_id: prompt.folderId,
    max_char_count: prompt.maxCharCount,
    rating: prompt.rating,
    favorite: Number(prompt.favorite),
    updated_at: prompt.updatedAt,
  }
}

/** One form for one list, so that equal lists are equal texts. */
export function blockRefsJson(refs: readonly BlockRef[] | null | undefined): string | null {
  if (!refs) return null
  return JSON.stringify(
    refs.map(({ blockId, includeName, includeType }) => ({ blockId, includeName, includeType })),
  )
}

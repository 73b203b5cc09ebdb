/** Prompts as the table holds them, for the operations that write them. */

import type { DatabaseSync } from 'node:sqlite'
import type { BlockRef, PromptFormat, SaveMode } from '../../../shared/items.ts'
import { decryptNullable, encryptNullable } from '../../storage/encryption.ts'
import { type PromptRow, plainSkillJson, rowCategory, rowFormat } from '../../storage/records.ts'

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
  staticText: string | null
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
    tags: JSON.parse(row.tags),
    saveMode: row.save_mode,
    staticText: decryptNullable(row.static_text),
    blocksJson: row.block_ids,
    stepsJson: row.prompt_ids,
    skillJson: plainSkillJson(row),
    folderId: row.folder_id,
    maxCharCount: row.max_char_count,
    rating: row.rating,
    favorite: row.favorite !== 0,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

export function insertPromptRow(db: DatabaseSync, prompt: StoredPrompt) {
  const { id, libraryId, format, createdAt } = prompt
  const row = {
    id,
    workspace_id: libraryId,
    format,
    created_at: createdAt,
    ...changeableColumns(prompt, null),
  }
  const names = Object.keys(row)
  const values = names.map((name) => `:${name}`)
  db.prepare(`INSERT INTO prompts (${names.join(', ')}) VALUES (${values.join(', ')})`).run(row)
}

/** `stored` is what the row holds so far. */
export function updatePromptRow(db: DatabaseSync, prompt: StoredPrompt, stored: StoredPrompt) {
  const columns = changeableColumns(prompt, stored)
  const values = Object.keys(columns).map((name) => `${name} = :${name}`)
  db.prepare(`UPDATE prompts SET ${values.join(', ')} WHERE id = :id`).run({
    ...columns,
    id: prompt.id,
  })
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
    ...(staticText !== stored?.staticText && { static_text: encryptNullable(staticText) }),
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

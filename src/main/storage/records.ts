/**
 * Rows of the library's tables as the records that the back end hands out. Whoever needs the
 * text of only some rows selects the item columns and passes the decrypted text in. A damaged
 * row gives a record too: it says `unreadable`, and everything else in it can be used.
 */

import type { SQLOutputValue } from 'node:sqlite'
import { isPlainObject } from '../../shared/isPlainObject.ts'
import type {
  Block,
  EntityType,
  ExpectedOutput,
  Folder,
  Note,
  Prompt,
  PromptFormat,
  PromptSetStep,
  SaveMode,
  SkillFields,
  Variable,
} from '../../shared/items.ts'
import { parseJson } from '../../shared/json/parseJson.ts'
import { deriveCategory, promptItemKind } from '../../shared/text/categories.ts'
import { parseStoredChoiceList } from '../../shared/text/choices.ts'
import { readNullable, readText, UNREADABLE, type Unreadable } from './encryption.ts'
import { parseBlockRefs, parsePromptSteps, parseTags } from './storedLists.ts'

/** A row as the database gives it. The schema vouches for the types that a mapper reads it as. */
export type Row = Record<string, SQLOutputValue>

/** What a `Block` needs but its text. */
export const BLOCK_ITEM_COLUMNS = `id, workspace_id, type, name, tags, folder_id, archived_at, rating,
  favorite, scoped_to_prompt_id, created_at, updated_at`

const SKILL_FILE_COUNT = `(SELECT count(*) FROM prompt_files WHERE prompt_files.prompt_id = prompts.id)
  AS skill_file_count`

/** What a `Prompt` needs but its text, selected from `prompts` under that name. */
export const PROMPT_ITEM_COLUMNS = `id, workspace_id, name, description, prompt_type, category, tags,
  save_mode, format, block_ids, prompt_ids, skill, folder_id, archived_at, max_char_count, rating,
  favorite, created_at, updated_at, ${SKILL_FILE_COUNT}`

export const PROMPT_WITH_FILE_COUNT = `prompts.*, ${SKILL_FILE_COUNT}`

type ItemRow = { id: string; workspace_id: string; created_at: string; updated_at: string }

type ListedItemRow = ItemRow & {
  name: string
  tags: string
  folder_id: string | null
  archived_at: string | null
  rating: number | null
  favorite: number
}

export type BlockRow = ListedItemRow & {
  type: string
  content: string
  scoped_to_prompt_id: string | null
}

export function rowToBlock(row: Row): Block {
  return blockFromRow(row, readText((row as BlockRow).content))
}

export function blockFromRow(stored: Row, content: string | Unreadable): Block {
  const row = stored as BlockRow
  return {
    id: row.id,
    libraryId: row.workspace_id,
    type: row.type,
    name: row.name,
    ...contentFields(content),
    tags: parseTags(row.tags),
    folderId: row.folder_id,
    archivedAt: row.archived_at,
    rating: row.rating,
    favorite: row.favorite !== 0,
    scopedToPromptId: row.scoped_to_prompt_id,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

export type PromptRow = ListedItemRow & {
  description: string
  prompt_type: string
  category: string | null
  save_mode: SaveMode
  format: string
  static_text: string | null
  block_ids: string | null
  prompt_ids: string | null
  skill: string | null
  max_char_count: number | null
  skill_file_count?: number
}

export function rowToPrompt(row: Row): Prompt {
  return promptFromRow(row, readNullable((row as PromptRow).static_text))
}

export function promptFromRow(stored: Row, staticText: string | Unreadable | null): Prompt {
  const row = stored as PromptRow
  const format = rowFormat(row)
  const blockRefs = parseBlockRefs(row.block_ids)
  const skill = readSkill(row.skill)
  return {
    id: row.id,
    libraryId: row.workspace_id,
    name: row.name,
    description: row.description,
    promptType: row.prompt_type,
    category: rowCategory(row),
    kind: promptItemKind(format, row.prompt_type),
    tags: parseTags(row.tags),
    saveMode: row.save_mode,
    format,
    ...(isTextLost(row.save_mode, staticText, row.block_ids, blockRefs) && { unreadable: true }),
    ...(typeof staticText === 'string' && { staticText }),
    ...(blockRefs && { blockRefs }),
    ...promptIdsField(row),
    ...(skill && { skill }),
    ...(row.skill_file_count && { skillFileCount: row.skill_file_count }),
    folderId: row.folder_id,
    archivedAt: row.archived_at,
    maxCharCount: row.max_char_count,
    rating: row.rating,
    favorite: row.favorite !== 0,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

export function rowFormat({ format }: Pick<PromptRow, 'format'>): PromptFormat {
  return format === 'markdown' || format === 'set' ? format : 'standard'
}

/** Rows from before there were categories kept theirs in the prompt type. */
export function rowCategory(row: Pick<PromptRow, 'format' | 'prompt_type' | 'category'>): string {
  return row.category ?? deriveCategory(rowFormat(row), row.prompt_type)
}

/**
 * Whether a prompt's text can't be read, or its list of blocks if it is built from them. What the
 * other save mode has left in the row doesn't count.
 */
export function isTextLost(
  saveMode: SaveMode,
  staticText: string | Unreadable | null,
  blockIds: string | null,
  blockRefs = parseBlockRefs(blockIds),
): boolean {
  return saveMode === 'static' ? staticText === UNREADABLE : Boolean(blockIds) && !blockRefs
}

type StepsField = { promptIds?: string[]; promptSteps?: PromptSetStep[] }

function promptIdsField(row: Pick<PromptRow, 'format' | 'prompt_ids'>): StepsField {
  return row.format === 'set' ? stepsField(row.prompt_ids) : {}
}

/** A version of a set keeps its steps the same way. */
export function stepsField(stored: string | null): StepsField {
  const promptSteps = parsePromptSteps(stored) ?? []
  return { promptIds: promptSteps.map((step) => step.promptId), promptSteps }
}

/** Null also for a value that can't be read: the prompt itself stays usable. */
export function readSkill(stored: string | null): SkillFields | null {
  const fields = readJson(stored)
  return isPlainObject(fields) && typeof fields.name === 'string' ? (fields as SkillFields) : null
}

/** The Skill fields as the `skill` column holds them, before encryption. */
export function skillJson(fields: SkillFields | null | undefined): string | null {
  if (!fields) return null
  const { name, license, compatibility, metadata, allowedTools, extra } = fields
  return JSON.stringify({ name, license, compatibility, metadata, allowedTools, extra })
}

/** Of an encrypted column; null for an empty one. */
export function readJson(stored: string | null): unknown {
  const text = readNullable(stored)
  return typeof text === 'string' ? (parseJson(text) ?? UNREADABLE) : text
}

export function contentFields(content: string | Unreadable): {
  content: string
  unreadable?: true
} {
  return content === UNREADABLE ? { content: '', unreadable: true } : { content }
}

type FolderRow = ItemRow & { name: string; parent_id: string | null }

export function rowToFolder(stored: Row): Folder {
  const row = stored as FolderRow
  return {
    id: row.id,
    libraryId: row.workspace_id,
    name: row.name,
    parentId: row.parent_id,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

type VariableRow = ItemRow & {
  name: string
  value: string
  description: string
  runtime: number
  has_default: number
  has_choices: number
  choices: string
  choice_labels: string | null
  choices_only: number
}

export function rowToVariable(stored: Row): Variable {
  const row = stored as VariableRow
  const texts = [row.value, row.choices, row.choice_labels ?? ''].map(readText)
  const isReadable = texts.every((text) => text !== UNREADABLE)
  const [value = '', choices, labels] = isReadable ? texts : []
  return {
    id: row.id,
    name: row.name,
    value,
    ...(!isReadable && { unreadable: true }),
    description: row.description,
    runtime: row.runtime === 1,
    hasDefault: row.has_default === 1,
    hasChoices: row.has_choices === 1,
    ...parseStoredChoiceList(choices, labels),
    choicesOnly: row.choices_only === 1,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

type AttachedRow = Pick<ItemRow, 'id' | 'created_at'> & {
  entity_type: EntityType
  entity_id: string
  content: string
}

type NoteRow = AttachedRow & {
  author: string | null
  updated_at: string
  workspace_id?: string
  updated_by?: string | null
}

export function rowToNote(stored: Row): Note {
  const row = stored as NoteRow
  return {
    id: row.id,
    entityType: row.entity_type,
    entityId: row.entity_id,
    author: row.author,
    ...contentFields(readText(row.content)),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    ...(row.workspace_id !== undefined && { libraryId: row.workspace_id }),
    ...(row.updated_by !== undefined && { updatedBy: row.updated_by }),
  }
}

export type ExpectedOutputRow = AttachedRow & {
  ai_tool: string
  ai_model: string
  attachment_filename: string | null
  attachment_mime: string | null
  attachment_size: number | null
}

export function rowToExpectedOutput(stored: Row): ExpectedOutput {
  const row = stored as ExpectedOutputRow
  const { attachment_filename: filename, attachment_mime: mimeType, attachment_size: size } = row
  return {
    id: row.id,
    entityType: row.entity_type,
    entityId: row.entity_id,
    ...contentFields(readText(row.content)),
    aiTool: row.ai_tool,
    aiModel: row.ai_model,
    attachment: filename && mimeType && size !== null ? { filename, mimeType, size } : null,
    createdAt: row.created_at,
  }
}

export function normalizeMaxCharCount(count: number | null | undefined): number | null {
  if (count == null || !Number.isFinite(count) || count < 1) return null
  return Math.floor(count)
}

export function normalizeRating(rating: number | null | undefined): number | null {
  if (rating == null || !(rating >= 1 && rating <= 5)) return null
  return Math.round(rating)
}

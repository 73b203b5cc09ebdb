/** Rows of versions as the records that the back end hands out; those of items are in `records.ts`. */

import { isPlainObject } from '../../shared/isPlainObject.ts'
import type {
  AiMarker,
  BlockVersion,
  EmbeddedBlockSnapshot,
  PromptVersion,
  SaveMode,
  SkillFileSnapshot,
} from '../../shared/items.ts'
import { encryptString, readNullable, readText, UNREADABLE, type Unreadable } from './encryption.ts'
import {
  contentFields,
  isTextLost,
  type Row,
  readJson,
  rowCategory,
  stepsField,
} from './records.ts'
import { parseBlockRefs, parseTags } from './storedLists.ts'

/**
 * The columns that versions of blocks and prompts have in common. Rows are cast to this type
 * without a check at run time, so a query has to select each column that is read here.
 */
type VersionRow = {
  id: string
  name: string
  tags: string
  ai_run_id: string | null
  ai_provider: string | null
  ai_model: string | null
  author_id: string | null
  via: string | null
  created_at: string
}

type BlockVersionRow = VersionRow & { block_id: string; type: string; content: string }

export function rowToBlockVersion(stored: Row): BlockVersion {
  const row = stored as BlockVersionRow
  return {
    id: row.id,
    blockId: row.block_id,
    name: row.name,
    type: row.type,
    ...contentFields(readText(row.content)),
    tags: parseTags(row.tags),
    ...versionOrigin(row),
  }
}

export type PromptVersionRow = VersionRow & {
  prompt_id: string
  prompt_type: string
  category: string | null
  save_mode: SaveMode
  static_text: string | null
  block_ids: string | null
  prompt_ids: string | null
  skill: string | null
  files: string | null
  embedded_blocks: string | null
  /** The prompt's own, as it is now: versions keep none. */
  format: string
}

/** Takes the version's row with the `format` of its prompt. */
export function rowToPromptVersion(stored: Row): PromptVersion {
  const row = stored as PromptVersionRow
  // Gives the text, null, or a marker for text that can't be read, which is why the type is tested
  // again before the field is set.
  const staticText = readNullable(row.static_text)
  const blockRefs = parseBlockRefs(row.block_ids)
  const skill = readJson(row.skill) as PromptVersion['skill'] | Unreadable | null
  const files = readList(row.files, isFileSnapshot)
  const embeddedBlocks = readList(row.embedded_blocks, isBlockSnapshot)
  // One part that is lost marks the whole version, but the parts that can still be read are handed
  // out with it.
  const isUnreadable =
    isTextLost(row.save_mode, staticText, row.block_ids, blockRefs) ||
    [skill, files, embeddedBlocks].includes(UNREADABLE)
  // Optional fields are spread in only when their value has the right form, so the marker for
  // unreadable data never gets into the record. An empty `blockRefs` list is kept, while an empty
  // `files` list is left out; `embeddedBlocks` is there in any case, as null when there is no
  // readable list.
  return {
    id: row.id,
    promptId: row.prompt_id,
    name: row.name,
    promptType: row.prompt_type,
    category: rowCategory(row),
    saveMode: row.save_mode,
    ...(isUnreadable && { unreadable: true }),
    ...(typeof staticText === 'string' && { staticText }),
    ...(blockRefs && { blockRefs }),
    ...(row.prompt_ids !== null && stepsField(row.prompt_ids)),
    tags: parseTags(row.tags),
    ...(isPlainObject(skill) && { skill }),
    ...(Array.isArray(files) && files.length > 0 && { files }),
    embeddedBlocks: Array.isArray(embeddedBlocks) ? embeddedBlocks : null,
    ...versionOrigin(row),
  }
}

function versionOrigin(row: VersionRow) {
  return {
    aiAssist: rowToAiMarker(row),
    authorId: row.author_id,
    viaAiApp: row.via === 'ai-app',
    createdAt: row.created_at,
  }
}

/**
 * Needs both provider and model, and an empty text counts as none. The run id may be null even in
 * a marker that is given.
 */
export function rowToAiMarker(
  row: Pick<VersionRow, 'ai_run_id' | 'ai_provider' | 'ai_model'>,
): AiMarker | null {
  const { ai_run_id: runId, ai_provider: provider, ai_model: model } = row
  return provider && model ? { runId, provider, model } : null
}

/** The `skill` column of a version, which keeps the prompt's description too. */
export function versionSkill(description: string, plainSkill: string | null): string | null {
  // Without a skill nothing is stored, not even the description.
  if (plainSkill === null) return null
  // The skill is parsed first so that it nests as an object, not as a text within a text: 'Tidy'
  // and '{"a":1}' become {"description":"Tidy","fields":{"a":1}} before encryption. A `plainSkill`
  // that isn't JSON throws here.
  return encryptString(JSON.stringify({ description, fields: JSON.parse(plainSkill) }))
}

/**
 * All or nothing: a single entry out of form makes the whole list unreadable, whereas
 * `parseBlockRefs` just drops such an entry. Null stays null, and an empty list passes.
 */
function readList<Entry>(
  stored: string | null,
  isEntry: (value: unknown) => value is Entry,
): Entry[] | Unreadable | null {
  const list = readJson(stored)
  return list === null || (Array.isArray(list) && list.every(isEntry)) ? list : UNREADABLE
}

export function isFileSnapshot(value: unknown): value is SkillFileSnapshot {
  return hasTexts(value, ['id', 'path', 'kind'])
}

/**
 * Only that `tags` is a list is checked, not what it holds.
 */
export function isBlockSnapshot(value: unknown): value is EmbeddedBlockSnapshot {
  return hasTexts(value, ['id', 'name', 'type', 'content']) && Array.isArray(value.tags)
}

/**
 * An empty text passes; a field that is missing or of another type doesn't.
 */
function hasTexts(value: unknown, fields: readonly string[]): value is Record<string, unknown> {
  return isPlainObject(value) && fields.every((field) => typeof value[field] === 'string')
}

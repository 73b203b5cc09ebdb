/**
 * What the reports on variables are worked out from. They read every text of the libraries; what
 * names a text holds is remembered, so that only new texts are decrypted.
 */

import type { DatabaseSync } from 'node:sqlite'
import { isSkillType } from '../../../shared/text/categories.ts'
import {
  blockVariableNames,
  namesOfBlockText,
  namesOfPromptText,
  promptVariableNames,
  skillVariableNames,
  type UsageBlock,
  type UsagePrompt,
  type VariableUsageInput,
} from '../../../shared/text/variableUsage.ts'
import { IN_JSON_IDS, scopeSql } from '../../storage/conditions.ts'
import { getDb } from '../../storage/database.ts'
import { readText, UNREADABLE, type Unreadable } from '../../storage/encryption.ts'
import { listLibraries, visibleScope } from '../../storage/libraries.ts'
import {
  type BlockRow,
  type PromptRow,
  type Row,
  readSkill,
  rowFormat,
} from '../../storage/records.ts'
import { parseBlockRefs } from '../../storage/storedLists.ts'
import { ARCHIVED_LAST } from '../itemState.ts'
import { canUseBlocksOf } from '../prompts/crossLibrary.ts'
import {
  bindVariableNamesCache,
  cachedVariableNames,
  keepOnlyVariableNames,
  rememberVariableNames,
  storedTextKey,
} from './variableNamesCache.ts'
import { getVariablesNamed, rowToLibraryVariable } from './variables.ts'

/**
 * All items that aren't deleted, archived ones last, with the names in their texts.
 */
export function usageInput(libraryIds: readonly string[]): VariableUsageInput {
  const db = getDb()
  bindVariableNamesCache(db)
  const scope = scopeSql(libraryIds)
  const live = `${scope.sql} AND deleted_at IS NULL ORDER BY ${ARCHIVED_LAST}`
  const blocks = db.prepare(`${SELECT_BLOCKS} WHERE ${live}`).all(...scope.params)
  const prompts = db.prepare(`${SELECT_PROMPTS} WHERE ${live}`).all(...scope.params)
  const variables = db
    .prepare(`SELECT * FROM variables WHERE ${scope.sql} ORDER BY name, rowid`)
    .all(...scope.params)
    .map(rowToLibraryVariable)
  const input = toUsageInput(db, blocks, prompts)
  if (listLibraries(db).every(({ id }) => libraryIds.includes(id))) {
    const textKeys = [...blocks, ...prompts].flatMap(({ textKey }) => textKey ?? [])
    keepOnlyVariableNames(new Set(textKeys.map(String)))
  }
  return { ...input, variables }
}

/** Only what the report needs for these items: with them, the blocks that the prompts are built from. */
export function usageInputOf(
  blockIds: readonly string[],
  promptIds: readonly string[],
): VariableUsageInput {
  const db = getDb()
  bindVariableNamesCache(db)
  const scope = scopeSql(visibleScope())
  const live = `id ${IN_JSON_IDS} AND ${scope.sql} AND deleted_at IS NULL ORDER BY ${ARCHIVED_LAST}`
  const prompts = db
    .prepare(`${SELECT_PROMPTS} WHERE ${live}`)
    .all(JSON.stringify(promptIds), ...scope.params)
  const composed = prompts.flatMap((row) => blockIdsOf(row as PromptRow))
  const blocks = db
    .prepare(`${SELECT_BLOCKS} WHERE ${live}`)
    .all(JSON.stringify([...new Set([...blockIds, ...composed])]), ...scope.params)
  const input = toUsageInput(db, blocks, prompts)
  const names = [...input.blocks.map(namesOfBlockText), ...input.prompts.map(namesOfPromptText)]
  return { ...input, variables: getVariablesNamed(names.flat(), visibleScope()) }
}

const SELECT_BLOCKS = `SELECT id, workspace_id, name, archived_at, scoped_to_prompt_id,
  ${storedTextKey("'block'", 'content')} AS textKey FROM blocks`
const SELECT_PROMPTS = `SELECT id, workspace_id, name, archived_at, format, save_mode, block_ids,
  prompt_type, description, skill,
  ${storedTextKey("'prompt-' || format", 'static_text')} AS textKey FROM prompts`

function toUsageInput(
  db: DatabaseSync,
  blockRows: Row[],
  promptRows: Row[],
): Omit<VariableUsageInput, 'variables'> {
  const blocks = blockRows as (BlockRow & Keyed)[]
  const prompts = promptRows as (PromptRow & Keyed)[]
  const staticPrompts = prompts.filter((prompt) => prompt.save_mode === 'static')
  const blockNames = namesInTexts(db, BLOCK_TEXTS, blocks)
  const promptNames = namesInTexts(db, PROMPT_TEXTS, staticPrompts)
  return {
    blocks: blocks.map((row) => usageBlock(row, blockNames)),
    prompts: prompts.map((row) => usagePrompt(row, promptNames)),
    canUseBlock: canUseBlocksOf,
  }
}

type Keyed = { textKey: string | null }
type NamesById = ReadonlyMap<string, readonly string[]>

type TextSource<Row> = {
  table: string
  column: string
  namesIn: (text: string, row: Row) => string[]
}

const BLOCK_TEXTS: TextSource<BlockRow> = {
  table: 'blocks',
  column: 'content',
  namesIn: blockVariableNames,
}
const PROMPT_TEXTS: TextSource<PromptRow> = {
  table: 'prompts',
  column: 'static_text',
  namesIn: (text, row) => promptVariableNames(text, rowFormat(row)),
}

function namesInTexts<Row extends { id: string }>(
  db: DatabaseSync,
  { table, column, namesIn }: TextSource<Row>,
  rows: readonly (Row & Keyed)[],
): NamesById {
  const names = new Map<string, readonly string[]>()
  const learnNames = (row: Row & Keyed, text: string | Unreadable) => {
    const found = text === UNREADABLE ? [] : namesIn(text, row)
    names.set(row.id, found)
    if (row.textKey !== null) rememberVariableNames(row.textKey, found)
  }

  const unread = new Map<string, Row & Keyed>()
  for (const row of rows) {
    const known = row.textKey === null ? undefined : cachedVariableNames(row.textKey)
    if (known) names.set(row.id, known)
    else unread.set(row.id, row)
  }
  if (unread.size === 0) return names

  const stored = db.prepare(`
    SELECT id, ${column} AS text FROM ${table} WHERE id ${IN_JSON_IDS} AND ${column} IS NOT NULL`)
  for (const row of stored.all(JSON.stringify([...unread.keys()]))) {
    learnNames(unread.get(String(row.id))!, readText(String(row.text)))
  }
  return names
}

function usageBlock(row: BlockRow, names: NamesById): UsageBlock {
  return {
    id: row.id,
    name: row.name,
    libraryId: row.workspace_id,
    archived: row.archived_at !== null,
    scopedToPromptId: row.scoped_to_prompt_id,
    variableNames: names.get(row.id) ?? [],
  }
}

function usagePrompt(row: PromptRow, names: NamesById): UsagePrompt {
  const format = rowFormat(row)
  const isSkill = format === 'standard' && isSkillType(row.prompt_type)
  return {
    id: row.id,
    name: row.name,
    libraryId: row.workspace_id,
    archived: row.archived_at !== null,
    format,
    saveMode: row.save_mode,
    blockIds: blockIdsOf(row),
    ...(row.save_mode === 'static' && { variableNames: names.get(row.id) ?? [] }),
    ...(isSkill && {
      skillVariableNames: skillVariableNames(row.description, readSkill(row.skill)),
    }),
  }
}

function blockIdsOf(row: PromptRow): string[] {
  return parseBlockRefs(row.block_ids)?.map((ref) => ref.blockId) ?? []
}

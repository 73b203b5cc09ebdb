/** How prompts are written: the row, its files and its version in one go. */

import type { DatabaseSync } from 'node:sqlite'
import type { AiMarker } from '../../../shared/items.ts'
import { isSkillType } from '../../../shared/text/categories.ts'
import { stampRow } from '../../storage/transactions.ts'
import { tagsChanged } from '../blocks/blockRows.ts'
import { forgetEarlyFolder } from '../folders.ts'
import { timeOfEdit } from '../timeOfEdit.ts'
import { insertPromptRow, type StoredPrompt, updatePromptRow } from './promptRows.ts'
import { capturePromptVersion, completeNewestVersion } from './promptVersionCapture.ts'
import type { FilesPlan } from './skillFilePlans.ts'
import { applyFilesPlan } from './skillFileStore.ts'

export function insertPrompt(
  db: DatabaseSync,
  prompt: StoredPrompt,
  files: FilesPlan | null,
  marker: AiMarker | null,
) {
  const { id, libraryId, createdAt } = prompt
  insertPromptRow(db, prompt)
  stampRow(db, 'prompts', id)
  if (files) applyFilesPlan(db, id, libraryId, files, createdAt)
  capturePromptVersion(db, id, prompt, createdAt, marker)
}

type PromptChange = {
  files: FilesPlan | null
  movesTime: boolean
  makesVersion: boolean
  /** For one that several computers may make alike. */
  versionId?: string
}

/** What the new state of a prompt and its files come to. The time moves for more than a version keeps. */
export function promptChange(
  next: StoredPrompt,
  stored: StoredPrompt,
  files: FilesPlan | null,
): PromptChange {
  const hasNewLists = files?.changed === true || tagsChanged(next.tags, stored.tags)
  return {
    files,
    movesTime: hasNewLists || differs(next, stored, FIELDS_THAT_MOVE_TIME),
    makesVersion:
      hasNewLists ||
      differs(next, stored, FIELDS_THAT_MAKE_A_VERSION) ||
      (isSkill(next) && next.description !== stored.description),
  }
}

/** The row is written also when only the person's marks, rating and favourite, are new. */
export function saveChangedPrompt(
  db: DatabaseSync,
  next: StoredPrompt,
  stored: StoredPrompt,
  { files, movesTime, makesVersion, versionId }: PromptChange,
  now: string,
  marker: AiMarker | null = null,
) {
  const { id, libraryId } = stored
  if (makesVersion) completeNewestVersion(db, id)
  if (next.folderId !== stored.folderId) forgetEarlyFolder(db, 'prompt', id, libraryId)
  const updatedAt = timeOfEdit(stored.updatedAt, now)
  updatePromptRow(db, movesTime ? { ...next, updatedAt } : next, stored)
  if (movesTime) stampRow(db, 'prompts', id)
  if (files) applyFilesPlan(db, id, libraryId, files, now)
  if (makesVersion) capturePromptVersion(db, id, next, now, marker, versionId)
}

const FIELDS_THAT_MOVE_TIME = [
  'name',
  'description',
  'promptType',
  'category',
  'saveMode',
  'staticText',
  'blocksJson',
  'stepsJson',
  'skillJson',
  'folderId',
  'maxCharCount',
] as const

const FIELDS_THAT_MAKE_A_VERSION = [
  'name',
  'promptType',
  'category',
  'saveMode',
  'staticText',
  'blocksJson',
  'stepsJson',
  'skillJson',
] as const

function differs(
  next: StoredPrompt,
  stored: StoredPrompt,
  fields: readonly (keyof StoredPrompt)[],
): boolean {
  return fields.some((field) => next[field] !== stored[field])
}

function isSkill({ format, promptType }: StoredPrompt): boolean {
  return format === 'standard' && isSkillType(promptType)
}

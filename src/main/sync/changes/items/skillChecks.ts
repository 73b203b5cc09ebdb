/** What a Skill's fields and files must be like to be taken from another computer. */

import { z } from 'zod'
import { parseJson } from '../../../../shared/json/parseJson.ts'
import { isSafeId } from '../../../../shared/schemas/ids.ts'
import { PromptVersionSkillSchema, SkillFieldsSchema } from '../../../../shared/schemas/skills.ts'
import {
  SKILL_DESCRIPTION_STORED_MAX,
  SKILL_FILE_MAX_BYTES,
} from '../../../../shared/skills/limits.ts'
import { checkSkillFilePath } from '../../../../shared/skills/skillFiles.ts'

/** Of the JSON texts in which the fields, and a version's list of files, are kept. */
const SKILL_TEXT_MAX = 100_000
const SNAPSHOT_FILES_MAX = 200

const ISO_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?Z$/

/** A point in time that there is: not the 30th of February. */
export function isoTime(value: unknown): value is string {
  if (typeof value !== 'string' || !ISO_TIME.test(value)) return false
  const time = Date.parse(value)
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(value.slice(0, 19))
}

export function skillTextOk(text: string): boolean {
  return text.length <= SKILL_TEXT_MAX && SkillFieldsSchema.safeParse(parseJson(text)).success
}

export function skillFileRowOk(row: Record<string, unknown>): boolean {
  const { path, kind, content, linked_prompt_id: linkedId, bytes, prompt_id: skillId } = row
  if (checkSkillFilePath(String(path)) || !isoTime(row.created_at) || !isoTime(row.updated_at)) {
    return false
  }
  if (kind === 'text') return linkedId === null && skillFileTextOk(content, bytes)
  const isLink = kind === 'link' && content === null && bytes === 0
  return isLink && isSafeId(linkedId) && linkedId !== skillId
}

/** The size is never taken on trust. */
export function skillFileTextOk(text: unknown, bytes: unknown): boolean {
  if (typeof text !== 'string' || text.length > SKILL_FILE_MAX_BYTES) return false
  const size = Buffer.byteLength(text)
  return !text.includes('\0') && size <= SKILL_FILE_MAX_BYTES && size === bytes
}

/** The Skill fields that a version keeps. */
export function skillSnapshotTextOk(text: string): boolean {
  if (text.length > SKILL_TEXT_MAX) return false
  const { data } = PromptVersionSkillSchema.safeParse(parseJson(text))
  return data !== undefined && data.description.length <= SKILL_DESCRIPTION_STORED_MAX
}

const safeId = z.string().refine(isSafeId)
const fileOfSnapshot = {
  id: safeId,
  path: z.string().refine((path) => checkSkillFilePath(path) === null),
}
const SnapshotFilesSchema = z
  .array(
    z.discriminatedUnion('kind', [
      z.strictObject({
        ...fileOfSnapshot,
        kind: z.literal('text'),
        versionId: safeId.optional(),
      }),
      z.strictObject({
        ...fileOfSnapshot,
        kind: z.literal('link'),
        linkedPromptId: safeId.optional(),
      }),
    ]),
  )
  .max(SNAPSHOT_FILES_MAX)

/** The file versions that a version of a Skill is made of; null for a list that can't be taken. */
export function skillSnapshotFileVersionIds(text: string): string[] | null {
  if (text.length > SKILL_TEXT_MAX) return null
  const { data } = SnapshotFilesSchema.safeParse(parseJson(text))
  if (!data) return null
  return data.flatMap((file) => (file.kind === 'text' ? (file.versionId ?? []) : []))
}

import { z } from 'zod'
import type { SkillFileKind } from '../items.ts'
import {
  FILE_LIMITS_MESSAGE,
  SKILL_ALLOWED_TOOLS_MAX,
  SKILL_COMPATIBILITY_MAX,
  SKILL_FILE_MAX_BYTES,
  SKILL_FILES_MAX,
  SKILL_FRONT_MATTER_MAX,
  SKILL_LICENSE_MAX,
  SKILL_METADATA_KEY_MAX,
  SKILL_METADATA_MAX_ENTRIES,
  SKILL_METADATA_VALUE_MAX,
  SKILL_PATH_MAX,
} from '../skills/limits.ts'
import type { SkillMessage } from '../skills/skillBuild.ts'
import { itemIdSchema, maxCharacters, optionalNullableString, tagsSchema } from './items.ts'
import { recordOf } from './record.ts'

/** The name is only sized here: a Skill may be saved while its name breaks the rules. */
export const SkillFieldsSchema = z.strictObject({
  name: maxCharacters(SKILL_FRONT_MATTER_MAX),
  license: maxCharacters(SKILL_LICENSE_MAX).optional(),
  compatibility: maxCharacters(SKILL_COMPATIBILITY_MAX).optional(),
  metadata: recordOf(maxCharacters(SKILL_METADATA_VALUE_MAX), maxCharacters(SKILL_METADATA_KEY_MAX))
    .refine(
      (metadata) => Object.keys(metadata).length <= SKILL_METADATA_MAX_ENTRIES,
      'Up to 20 metadata entries',
    )
    .optional(),
  allowedTools: maxCharacters(SKILL_ALLOWED_TOOLS_MAX).optional(),
  extra: recordOf(z.unknown())
    .refine(fitsFrontMatter, 'The other fields are too long, or not plain values')
    .optional(),
})

function fitsFrontMatter(extra: Record<string, unknown>): boolean {
  try {
    return JSON.stringify(extra).length <= SKILL_FRONT_MATTER_MAX
  } catch {
    return false // nested too deeply, or in a loop
  }
}

/** The Skill that a prompt version keeps. */
export const PromptVersionSkillSchema = z.strictObject({
  description: z.string(),
  fields: SkillFieldsSchema,
})

/** Only sized here: the rules for paths are the Skill's own, with a message for each. */
const SKILL_FILE_PATH_SCHEMA = z
  .string()
  .max(4 * SKILL_PATH_MAX, 'A file path can be up to 200 characters.')

const textFile = {
  path: SKILL_FILE_PATH_SCHEMA,
  text: z.string().max(SKILL_FILE_MAX_BYTES, FILE_LIMITS_MESSAGE),
}
const linkedFile = { path: SKILL_FILE_PATH_SCHEMA, documentId: itemIdSchema }
const currentFile = { id: itemIdSchema.optional() }

/** A text, or a link to a document of the library; `id` names the current file that it replaces. */
const SkillFileInputSchema = z.union([
  z.strictObject({ ...currentFile, ...textFile }),
  z.strictObject({ ...currentFile, ...linkedFile }),
])
export type SkillFileInput = z.infer<typeof SkillFileInputSchema>

/** Always the whole list of a Skill's files. */
export const SkillFilesSchema = z
  .array(SkillFileInputSchema)
  .max(SKILL_FILES_MAX, FILE_LIMITS_MESSAGE)

export const SkillSaveInputSchema = z.strictObject({
  skillMd: z.string(),
  files: SkillFilesSchema.optional(),
  folderId: optionalNullableString,
  tags: tagsSchema,
})
export type SkillSaveInput = z.infer<typeof SkillSaveInputSchema>

/** A missing file list leaves the files alone; an empty one removes them. */
export const SkillUpdateInputSchema = z.strictObject({
  skillMd: z.string(),
  files: SkillFilesSchema.optional(),
})
export type SkillUpdateInput = z.infer<typeof SkillUpdateInputSchema>

/** One supporting file of a Skill: a text, or a link to a document. */
export type SkillFileSummary = {
  id: string
  path: string
  kind: SkillFileKind
  bytes: number
  linkedPromptId: string | null
  linkedName: string | null
  missing?: true
  archived?: true
  updatedAt: string
}

export type SkillFileWithText = SkillFileSummary & {
  text: string
  /** The stored text is damaged; `text` is empty then. */
  unreadable?: true
}

export type ResolvedSkill = {
  folderName: string
  problems: SkillMessage[]
  warnings: SkillMessage[]
  characters: number
  lines: number
  files: { path: string; kind: SkillFileKind; bytes: number; linked: boolean }[]
}

/** A Skill with its variables not filled and its hidden comments kept; a file that is a link names its document. */
export type StoredSkill = {
  id: string
  folderName: string
  skillMd: string
  files: { path: string; text: string; documentId?: string }[]
  warnings: string[]
}

export type SkillSaveResult = {
  id: string
  name: string
  skillName: string
  fixes: string[]
  warnings: string[]
  files: number
}

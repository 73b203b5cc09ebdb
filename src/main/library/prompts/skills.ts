/** Skills as AI apps and people exchange them: a whole SKILL.md text with its supporting files. */

import { createHash } from 'node:crypto'
import { PERSONAL_LIBRARY_ID, type Prompt } from '../../../shared/items.ts'
import { sameValue } from '../../../shared/saves/sameValue.ts'
import type { Began, Begun } from '../../../shared/schemas/began.ts'
import type { PromptPatch } from '../../../shared/schemas/prompts.ts'
import type {
  SkillFileWithText,
  SkillSaveInput,
  SkillSaveResult,
  SkillUpdateInput,
  StoredSkill,
} from '../../../shared/schemas/skills.ts'
import {
  firstHeading,
  readSkillMd,
  refuse,
  type SkillMdReading,
  SkillRuleError,
} from '../../../shared/skills/readSkill.ts'
import type { SkillBuild, SkillMessage } from '../../../shared/skills/skillBuild.ts'
import { buildSkillMd } from '../../../shared/skills/writeSkill.ts'
import { buildSkillZip, skillZipFileName } from '../../../shared/skills/zip.ts'
import { SKILL_PROMPT_TYPE } from '../../../shared/text/categories.ts'
import type { RuntimeAnswers } from '../../../shared/text/variables.ts'
import { settled } from '../settled.ts'
import { assertReadable } from '../unreadable.ts'
import { composeDynamicBlocks, skillBuildInput } from './composition.ts'
import {
  createPrompt,
  getPrompt,
  getPromptFilesWithText,
  promptToSettle,
  updatePrompt,
} from './prompts.ts'
import { resolvePromptText } from './resolve.ts'
import { damagedFileMessage } from './skillFilePlans.ts'
import { skillFileChecks } from './skillFileStore.ts'

export const NOT_A_SKILL =
  "That isn't a Skill. Use update_prompt for prompts, or save_skill to save a new Skill."
export const DYNAMIC_SKILL =
  "This Skill is built from blocks, so its text can't be replaced. Change its blocks with update_prompt, or save a new Skill with save_skill."

type SkillZip = {
  folderName: string
  filename: string
  bytes: Uint8Array<ArrayBuffer>
  /** Of the bytes, in hexadecimal: the receiver checks them against it. */
  sha256: string
}

export function saveSkill(input: SkillSaveInput, libraryId = PERSONAL_LIBRARY_ID): SkillSaveResult {
  const reading = readSkillMd(input.skillMd)
  const prompt = createPrompt(
    {
      ...promptFields(reading),
      promptType: SKILL_PROMPT_TYPE,
      format: 'standard',
      tags: input.tags ?? [],
      folderId: input.folderId ?? null,
      files: input.files,
    },
    libraryId,
  )
  return saveResult(prompt, reading)
}

/** Replaces the text, and the files when the input lists any. Null when there is no such prompt. */
export function updateSkill(
  id: string,
  { skillMd, files, began }: Begun<SkillUpdateInput>,
  libraryId = PERSONAL_LIBRARY_ID,
): SkillSaveResult | null {
  const stored = getPrompt(id, libraryId)
  if (!stored) return null
  const refusal = updateRefusal(stored)
  if (refusal !== null) refuse(refusal)

  const reading = readSkillMd(skillMd)
  const { name, ...fields } = promptFields(reading)
  // Without a heading, the text can't tell a title that differs from the technical name.
  const keepsTitle = !firstHeading(reading.instructions) && stored.name !== stored.skill?.name
  const save = { ...fields, ...(!keepsTitle && { name }), files }
  const patch = began ? settledSkill(stored, save, began) : save
  // A SKILL.md doesn't tell the line ends of another system: a text that comes back unchanged keeps them.
  const told = fieldsOf(buildStored(stored, libraryId).text)
  const { staticText, ...others } = patch
  const prompt = updatePrompt(id, staticText === told.staticText ? others : patch, libraryId)
  return prompt && saveResult(prompt, reading)
}

/** All three texts are read alike: a heading, for example, is the name of the item. */
function settledSkill(stored: Prompt, save: PromptPatch, began: Began): PromptPatch {
  const { id, libraryId } = stored
  const now = fieldsOf(buildStored(stored, libraryId).text)
  // Who began from the fields themselves knows them as they are stored.
  const known = Object.entries(now).filter(([field]) =>
    sameValue(began[field], stored[field as keyof Prompt]),
  )
  const told = { ...fieldsOf(began.skillMd), ...began, ...Object.fromEntries(known) }
  return settled(
    { ...save, began: told },
    { ...promptToSettle(id, save, libraryId), ...now },
    libraryId,
  )
}

/** Nothing where the text is none that could be saved. */
function fieldsOf(skillMd: unknown): Partial<ReturnType<typeof promptFields>> {
  if (typeof skillMd !== 'string') return {}
  try {
    return promptFields(readSkillMd(skillMd))
  } catch (error) {
    if (error instanceof SkillRuleError) return {}
    throw error
  }
}

/** Why a prompt's text can't be replaced by a SKILL.md, or null. */
function updateRefusal({ kind, saveMode }: Prompt): string | null {
  if (kind !== 'skill') return NOT_A_SKILL
  return saveMode === 'static' ? null : DYNAMIC_SKILL
}

export function getSkill(id: string, libraryId = PERSONAL_LIBRARY_ID): StoredSkill | null {
  const prompt = getPrompt(id, libraryId)
  if (!prompt) return null
  assertIsSkill(prompt)
  assertReadable(prompt)
  const files = getPromptFilesWithText(id, libraryId)
  if (!files) return null
  const build = buildStored(prompt, libraryId)
  const checks = skillFileChecks(files)
  return {
    id,
    folderName: build.folderName,
    skillMd: build.text,
    files: files.map(fileOf),
    warnings: [
      ...messages(build.warnings),
      ...messages(build.problems),
      ...messages(checks.warnings),
      ...messages(checks.problems),
    ],
  }
}

/** The finished Skill, with the answers filled in. An unchanged Skill gives the same bytes. */
export function getSkillZip(
  id: string,
  libraryId = PERSONAL_LIBRARY_ID,
  answers: RuntimeAnswers = {},
): SkillZip | null {
  const prompt = getPrompt(id, libraryId)
  if (!prompt) return null
  assertIsSkill(prompt)
  const resolved = resolvePromptText(id, libraryId, answers)
  if (!resolved) return null
  const { text, skill = refuse("That isn't a Skill.") } = resolved
  if (skill.problems.length > 0) {
    refuse(`This Skill can't be downloaded yet: ${messages(skill.problems).join(' ')}`)
  }
  const files = getPromptFilesWithText(id, libraryId)
  if (!files) return null
  const damaged = files.find((file) => file.unreadable)
  if (damaged) refuse(`This Skill can't be downloaded yet: ${damagedFileMessage(damaged.path)}`)
  const bytes = buildSkillZip(skill.folderName, text, files, prompt.updatedAt)
  return {
    folderName: skill.folderName,
    filename: skillZipFileName(skill.folderName),
    bytes,
    sha256: createHash('sha256').update(bytes).digest('hex'),
  }
}

function fileOf({ path, text, linkedPromptId }: SkillFileWithText): StoredSkill['files'][number] {
  return { path, text, ...(linkedPromptId !== null && { documentId: linkedPromptId }) }
}

function promptFields({ itemName, description, instructions, fields }: SkillMdReading) {
  const saveMode = 'static' as const
  return { name: itemName, description, saveMode, staticText: instructions, skill: fields }
}

function saveResult(prompt: Prompt, { fields, fixes, warnings }: SkillMdReading): SkillSaveResult {
  const { id, name, skillFileCount = 0 } = prompt
  return { id, name, skillName: fields.name, fixes, warnings, files: skillFileCount }
}

function assertIsSkill({ kind }: Prompt) {
  if (kind === 'document') {
    refuse('That is a Markdown document, not a Skill. Use get_markdown to read it.')
  }
  if (kind !== 'skill') {
    refuse("That isn't a Skill. Use get_prompt for prompts, or save_skill to save a new Skill.")
  }
}

function buildStored(prompt: Prompt, libraryId: string): SkillBuild {
  const composed = prompt.saveMode === 'dynamic' ? composeDynamicBlocks(prompt, libraryId) : null
  return buildSkillMd({ ...skillBuildInput(prompt, composed), mode: 'stored' })
}

function messages(list: readonly SkillMessage[]): string[] {
  return list.map(({ message }) => message)
}

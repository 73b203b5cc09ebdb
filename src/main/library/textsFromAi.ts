/**
 * The texts in what AI apps and chats save. Blocks and prompts hold what the block editor writes, so
 * they are read like pasted text. All else is plain text, without the backslashes that the AI has read
 * in blocks and prompts, but for its code; in documents, which are shown as Markdown, these do no harm.
 * All others, the window first, save texts as they are to be stored.
 */

import type { Note, Prompt, Variable } from '../../shared/items.ts'
import { codeFromAi } from '../../shared/markdown/codeFromAi.ts'
import { copiedFrom, plainTextFromAi, textFromAi } from '../../shared/markdown/textFromAi.ts'
import type { Begun } from '../../shared/schemas/began.ts'
import type { BlockPatch } from '../../shared/schemas/blocks.ts'
import type { NotePatch } from '../../shared/schemas/notes.ts'
import type { PromptFromCodeInput, PromptInput, PromptPatch } from '../../shared/schemas/prompts.ts'
import type { SkillFileInput } from '../../shared/schemas/skills.ts'
import type { VariablePatch } from '../../shared/schemas/variables.ts'
import { asListed, resolvePromptLabels } from '../../shared/text/categories.ts'
import { withTag } from '../../shared/text/tags.ts'
import type { RuntimeAnswers } from '../../shared/text/variables.ts'
import { getConfig } from '../storage/config.ts'
import { visibleScope } from '../storage/libraries.ts'
import {
  getBlock,
  getBlocks,
  getBlocksById,
  getBlockVersions,
  getEmbeddedBlocks,
} from './blocks/blocks.ts'
import { getPrompt, getPromptFilesWithText, getPrompts } from './prompts/prompts.ts'
import { getPromptVersions } from './prompts/promptVersions.ts'

/** Each takes what is to be saved, and what tells of the item if it is there already. */
const SAVES = {
  block: blockToSave,
  prompt: promptToSave,
  code: codeToSave,
  variable: variableToSave,
  answers: answersToFill,
  remark: remarkToSave,
  skill: skillToSave,
}
export type SavesFromAi = typeof SAVES

export function textsFromAi(kind: keyof SavesFromAi, save: object, ...known: unknown[]): object {
  const read = (SAVES[kind] as (...args: unknown[]) => { tags?: string[] })(save, ...known)
  return read.tags ? { ...read, tags: read.tags.reduce(withTag, []) } : read
}

function blockToSave(save: Begun<BlockPatch>, id?: string, libraryId?: string) {
  const { content, type, began } = save
  const stored = id === undefined ? null : getBlock(id, libraryId)
  const given = texts([began?.content, stored?.content])
  const earlier = () => (stored ? getBlockVersions(stored.id, libraryId) : [])
  const copied = wordsToCopy(() => earlier().map((version) => version.content))
  return {
    ...save,
    ...(content && { content: textFromAi(content, given, copied) }),
    ...(type && type !== stored?.type && { type: asListed(type, getConfig().blockTypes) }),
  }
}

function promptToSave(sent: Begun<PromptPatch> | PromptInput, id?: string, libraryId?: string) {
  const stored = id === undefined ? null : getPrompt(id, libraryId)
  const save = withListedCategory(withPlainFiles(sent, id, libraryId), stored?.category)
  const { staticText } = save
  if (!staticText) return save
  const format = stored?.format ?? ('format' in save ? save.format : undefined)
  if (format === 'markdown' || staticText === stored?.staticText) return save
  const began = 'began' in save ? save.began?.staticText : undefined
  const given = texts([began, stored?.staticText])
  if (!resolvePromptLabels(format, save, stored).skill) {
    const earlier = () => (stored ? getPromptVersions(stored.id, libraryId) : [])
    const copied = wordsToCopy(() => earlier().map((version) => version.staticText))
    return { ...save, staticText: textFromAi(staticText, given, copied) }
  }
  // Of a prompt that becomes a Skill, it was given the block editor's text.
  return { ...save, staticText: plain(staticText, stored?.kind === 'skill' ? given : []) }
}

function codeToSave(save: PromptFromCodeInput, id?: string, libraryId?: string) {
  const code = codeFromAi(save.code, {
    storedBlock: (blockId) => getBlocksById([blockId])[0],
    readOthers: libraryTexts,
    blockTypes: getConfig().blockTypes,
  })
  return { ...withListedCategory(withPlainFiles(save, id, libraryId)), code }
}

function withListedCategory<Save extends { category?: string }>(save: Save, stored?: string): Save {
  const { category } = save
  if (!category || category === stored) return save
  return { ...save, category: asListed(category, getConfig().promptTypes) }
}

function variableToSave(save: Begun<VariablePatch>, stored: Variable | null = null) {
  const { value, choices, began } = save
  const given = [began, stored].flatMap((known) => [known?.value, known?.choices].flat())
  const copied = copiedFrom(editorTexts)
  return {
    ...save,
    ...(value !== undefined && { value: plain(value, given, copied) }),
    ...(choices && { choices: choices.map((choice) => plain(choice, given, copied)) }),
  }
}

/** Values to fill in, such as the text of a block that a prompt is run for. */
function answersToFill(answers: RuntimeAnswers) {
  const values = Object.entries(answers.values ?? {})
  const copied = copiedFrom(editorTexts)
  const toFill = values.map(([name, value]) => [
    name,
    typeof value === 'string' ? plain(value, [], copied) : value,
  ])
  return { ...answers, values: Object.fromEntries(toFill) }
}

/** A comment or an expected output, which may be a command. */
function remarkToSave(save: Begun<Pick<NotePatch, 'content'>>, stored: Note | null = null) {
  const { content, began } = save
  if (content === undefined) return save
  return { ...save, content: plain(content, [began?.content, stored?.content]) }
}

function skillToSave(
  save: Begun<{ skillMd: string; files?: SkillFileInput[] }>,
  id?: string,
  libraryId?: string,
) {
  const stored = id === undefined ? null : getPrompt(id, libraryId)
  const given = [save.began?.skillMd, stored?.staticText, stored?.description]
  return { ...withPlainFiles(save, id, libraryId), skillMd: plain(save.skillMd, given) }
}

/** All others are for programs, and stay letter by letter. */
const FOR_PEOPLE = /\.(md|markdown|txt)$/i

function withPlainFiles<Save extends { files?: SkillFileInput[] }>(
  save: Save,
  id?: string,
  libraryId?: string,
): Save {
  if (!save.files) return save
  const stored = id === undefined ? null : getPromptFilesWithText(id, libraryId)
  const given = stored?.map(({ text }) => text) ?? []
  const copied = copiedFrom(editorTexts)
  const files = save.files.map((file) =>
    'text' in file && file.text !== undefined && FOR_PEOPLE.test(file.path)
      ? { ...file, text: plain(file.text, given, copied) }
      : file,
  )
  return { ...save, files }
}

/** Those of the library, and of the earlier texts of the item: an AI may bring one back. */
function wordsToCopy(readEarlier: () => readonly unknown[]) {
  return copiedFrom(() => [...libraryTexts(), ...texts(readEarlier())])
}

/** `given`: what the AI was given in the place of this text. */
function plain(text: string, given: readonly unknown[], copied = copiedFrom(editorTexts)): string {
  return plainTextFromAi(text, texts(given), copied)
}

/** Where a backslash may stand before a sign: all that an AI may have taken words from, but for Skills. */
const libraryTexts = () => storedTexts(({ kind }) => kind !== 'skill')
/** What has the backslashes of the block editor. */
const editorTexts = () => storedTexts(({ kind }) => kind === 'prompt')

function storedTexts(isWanted: (prompt: Prompt) => boolean): string[] {
  const scope = visibleScope()
  return texts([
    ...getBlocks(scope).map(({ content }) => content),
    ...getEmbeddedBlocks(scope).map(({ content }) => content),
    ...getPrompts(scope)
      .filter(isWanted)
      .map(({ staticText }) => staticText),
  ])
}

function texts(values: readonly unknown[]): string[] {
  return values.filter((value) => typeof value === 'string')
}

/**
 * The texts in what AI apps and chats save. Blocks and prompts hold what the block editor writes, so
 * they are read like pasted text; documents and written Skills are plain Markdown. All others, the
 * window first, save texts as they are to be stored.
 */

import type { Prompt } from '../../shared/items.ts'
import { codeFromAi } from '../../shared/markdown/codeFromAi.ts'
import { textFromAi } from '../../shared/markdown/textFromAi.ts'
import type { Begun } from '../../shared/schemas/began.ts'
import type { BlockPatch } from '../../shared/schemas/blocks.ts'
import type { PromptFromCodeInput, PromptInput, PromptPatch } from '../../shared/schemas/prompts.ts'
import { resolvePromptLabels } from '../../shared/text/categories.ts'
import { getBlock, getBlocks, getBlocksById, getEmbeddedBlocks } from '../library/blocks/blocks.ts'
import { getPrompt, getPrompts } from '../library/prompts/prompts.ts'
import { visibleScope } from '../storage/libraries.ts'
import { isAiAppRequest } from '../storage/requestContext.ts'

/** `id` is that of a block that is there already. */
export function blockToSave<Save extends Begun<BlockPatch>>(
  save: Save,
  id?: string,
  libraryId?: string,
): Save {
  const { content, began } = save
  if (!isAiAppRequest() || !content) return save
  const stored = id === undefined ? undefined : getBlock(id, libraryId)?.content
  return { ...save, content: textFromAi(content, texts([began?.content, stored]), libraryTexts) }
}

export function promptToSave<Save extends Begun<PromptPatch> | PromptInput>(
  save: Save,
  id?: string,
  libraryId?: string,
): Save {
  const { staticText } = save
  if (!isAiAppRequest() || !staticText) return save
  const stored = id === undefined ? null : getPrompt(id, libraryId)
  if (isPlainMarkdown(save, stored)) return save
  const began = 'began' in save ? save.began?.staticText : undefined
  const given = texts([began, stored?.staticText])
  return { ...save, staticText: textFromAi(staticText, given, libraryTexts) }
}

export function codeToSave<Save extends PromptFromCodeInput>(save: Save): Save {
  if (!isAiAppRequest()) return save
  const storedText = (id: string) => getBlocksById([id])[0]?.content
  return { ...save, code: codeFromAi(save.code, storedText, libraryTexts) }
}

function isPlainMarkdown(save: PromptPatch | PromptInput, stored: Prompt | null): boolean {
  const format = stored?.format ?? ('format' in save ? save.format : undefined)
  return format === 'markdown' || resolvePromptLabels(format, save, stored).skill
}

function libraryTexts(): string[] {
  const scope = visibleScope()
  return texts([
    ...getBlocks(scope).map(({ content }) => content),
    ...getEmbeddedBlocks(scope).map(({ content }) => content),
    ...getPrompts(scope).map(({ staticText }) => staticText),
  ])
}

function texts(values: readonly unknown[]): string[] {
  return values.filter((value) => typeof value === 'string')
}

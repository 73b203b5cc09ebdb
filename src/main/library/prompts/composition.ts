/**
 * What prompts are made of, as it is stored right now: the blocks of a dynamic prompt and the
 * steps of a prompt set. What can't be used never stops a prompt: a note takes its place.
 */

import type { Prompt } from '../../../shared/items.ts'
import type { PromptSetStepInfo } from '../../../shared/schemas/prompts.ts'
import type { SkillBuildInput } from '../../../shared/skills/skillBuild.ts'
import { skillBlockNotes } from '../../../shared/skills/writeSkill.ts'
import { type ComposeBlock, missingBlock } from '../../../shared/text/blocks.ts'
import { promptKindLabelId } from '../../../shared/text/categories.ts'
import {
  type PromptSetSection,
  promptSetPlaceholder,
  promptSetStepHeading,
  promptSetStepIncludes,
} from '../../../shared/text/promptSets.ts'
import { IN_JSON_IDS } from '../../storage/conditions.ts'
import { getDb } from '../../storage/database.ts'
import { readNullable, UNREADABLE } from '../../storage/encryption.ts'
import { aiAppAccessFor, listLibraries } from '../../storage/libraries.ts'
import { type BlockRow, isTextLost, rowFormat } from '../../storage/records.ts'
import { isBlockElsewhere } from '../blocks/missingBlocks.ts'
import { decryptOnce, type PlainTexts } from '../plainTexts.ts'
import { canUseBlocksOf } from './crossLibrary.ts'
import { type PromptStepRow, promptStepRows } from './setSteps.ts'

export type ComposedBlocks = {
  /** One for each reference, in the prompt's order. */
  blocks: ComposeBlock[]
  /** One entry for each use of an archived block; its text is used all the same. */
  archived: string[]
  archivedNames: string[]
  removed: { id: string; name: string | null }[]
  /** `libraryId` is null for a block that only another computer has. */
  unavailable: { id: string; libraryId: string | null }[]
}

export function composeDynamicBlocks(
  { blockRefs = [] }: Pick<Prompt, 'blockRefs'>,
  libraryId: string,
): ComposedBlocks {
  const rows = blockRowsById(blockRefs.map((ref) => ref.blockId))
  const readable = readableLibraries()
  const texts: PlainTexts = new Map()
  const blocks: ComposeBlock[] = []
  const archived: BlockRow[] = []
  const removed = new Map<string, ComposedBlocks['removed'][number]>()
  const unavailable = new Map<string, ComposedBlocks['unavailable'][number]>()

  for (const { blockId: id, includeName, includeType } of blockRefs) {
    const row = rows.get(id)
    const isDeleted = !row || row.deleted_at !== null
    if (isDeleted && isBlockElsewhere(getDb(), id)) {
      unavailable.set(id, { id, libraryId: null })
      blocks.push(missingBlock(null))
    } else if (!row) {
      removed.set(id, { id, name: null })
      blocks.push(missingBlock(''))
    } else if (!readable.has(row.workspace_id) || !canUseBlocksOf(libraryId, row.workspace_id)) {
      unavailable.set(id, { id, libraryId: row.workspace_id })
      blocks.push(missingBlock(null))
    } else if (row.deleted_at !== null) {
      removed.set(id, { id, name: row.name })
      blocks.push(missingBlock(row.name))
    } else {
      const content = decryptOnce(texts, `block:${id}`, row.content)
      if (content === UNREADABLE) {
        unavailable.set(id, { id, libraryId: row.workspace_id })
        blocks.push(missingBlock(null))
        continue
      }
      if (row.archived_at !== null) archived.push(row)
      blocks.push({ content, type: row.type, name: row.name, includeName, includeType })
    }
  }
  return {
    blocks,
    archived: archived.map((row) => row.id),
    archivedNames: archived.map((row) => row.name),
    removed: [...removed.values()],
    unavailable: [...unavailable.values()],
  }
}

/** A Skill as its SKILL.md is written from it; `composed` is null for a static one. */
export function skillBuildInput(prompt: Prompt, composed: ComposedBlocks | null): SkillBuildInput {
  return {
    itemName: prompt.name,
    fields: prompt.skill ?? { name: '' },
    description: prompt.description,
    maxDescription: prompt.maxCharCount,
    ...(composed
      ? { form: 'dynamic', blocks: composed.blocks, notes: skillBlockNotes(composed) }
      : { form: 'static', instructions: prompt.staticText }),
  }
}

/** The steps as they stand now. Those that are removed or unavailable have no text. */
export function promptSetSteps(
  { promptSteps = [] }: Pick<Prompt, 'promptSteps'>,
  libraryId: string,
): PromptSetStepInfo[] {
  const ids = promptSteps.map((step) => step.promptId)
  const rows = promptStepRows(getDb(), ids)
  const isReadable = readableLibraries().has(libraryId)
  return promptSteps.map((step, index) => ({
    step: index + 1,
    promptId: step.promptId,
    ...promptSetStepIncludes(step),
    ...stepState(rows.get(step.promptId), isReadable ? libraryId : null),
  }))
}

/** `textOf` gives a step's text, or null when its prompt has gone meanwhile. */
export function promptSetSections(
  steps: readonly PromptSetStepInfo[],
  textOf: (promptId: string) => Omit<PromptSetSection, 'heading'> | null,
): PromptSetSection[] {
  return steps.map((step) => {
    const { name, status, promptId } = step
    const heading = promptSetStepHeading(step.step, name, step)
    if (status === 'unavailable') return { heading, text: promptSetPlaceholder(status, name) }
    const found = status === 'removed' ? null : textOf(promptId)
    return { heading, ...(found ?? { text: promptSetPlaceholder('removed', name) }) }
  })
}

type StepState = Pick<PromptSetStepInfo, 'name' | 'description' | 'kind' | 'status'>

/** `libraryId` is that of the set; null while nothing of it can be read. */
function stepState(row: PromptStepRow | undefined, libraryId: string | null): StepState {
  if (!row) return { name: null, status: 'removed' }
  if (row.workspace_id !== libraryId || row.format === 'set') {
    return { name: null, status: 'unavailable' }
  }
  if (row.deleted_at !== null) return { name: row.name, status: 'removed' }
  if (isTextLost(row.save_mode, readNullable(row.static_text), row.block_ids)) {
    return { name: row.name, status: 'unavailable' }
  }
  return {
    name: row.name,
    description: row.description,
    kind: promptKindLabelId(rowFormat(row), row.save_mode, row.prompt_type),
    ...(row.archived_at !== null && { status: 'archived' }),
  }
}

type StoredBlock = BlockRow & { deleted_at: string | null }

/** Of any library, deleted ones too. */
function blockRowsById(ids: readonly string[]): Map<string, StoredBlock> {
  const rows = getDb()
    .prepare(`SELECT * FROM blocks WHERE id ${IN_JSON_IDS}`)
    .all(JSON.stringify(ids)) as StoredBlock[]
  return new Map(rows.map((row) => [row.id, row]))
}

/** The libraries that the request may see. Their texts are here, wherever their shared folder is. */
function readableLibraries(): Set<string> {
  const libraries = listLibraries().filter((library) => aiAppAccessFor(library) !== 'off')
  return new Set(libraries.map((library) => library.id))
}

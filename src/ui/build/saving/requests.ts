/** What a save sends of an item besides its blocks. */
import type { Prompt, SaveMode } from '../../../shared/items.ts'
import type { Began } from '../../../shared/schemas/began.ts'
import type { PromptFromCodeInput, PromptPatch } from '../../../shared/schemas/prompts.ts'
import { parseBlocksCode } from '../../../shared/text/blocksCode.ts'
import { promptCategory } from '../../../shared/text/categories.ts'
import { tagsToSave } from '../../items/editTags.ts'
import type { BlockFields } from '../../items/form/blockFields.ts'
import { type Build, categoryOf, savedStepsOf, titleToSave } from '../composition/build.ts'

interface SaveSettings {
  /** Those that the person has set up. */
  categories: readonly string[]
  hasTags: boolean
}

export function promptFields(build: Build, saveMode: SaveMode, settings: SaveSettings) {
  const { buildKind, maxCharCount } = build
  return {
    ...sharedFields(build, settings),
    kind: buildKind === 'skill' ? 'skill' : 'prompt',
    saveMode,
    maxCharCount,
  } satisfies Partial<PromptFromCodeInput>
}

export function setFields(build: Build, settings: SaveSettings) {
  const { composition } = build
  return {
    ...sharedFields(build, settings),
    promptSteps: composition.state.entries.flatMap((entry) =>
      entry.kind === 'step'
        ? {
            promptId: entry.promptId,
            // What is on is left out.
            ...(!entry.includeStep && { includeStep: false }),
            ...(!entry.includeName && { includeName: false }),
          }
        : [],
    ),
  } satisfies PromptPatch
}

/** What a save of a stored item began from; `files`: those of a Skill, where the save sends any. */
export function beganFrom(
  activePrompt: Prompt,
  { embeddedBegan, codeEditText, codeEditSnapshot }: Build,
): Began {
  const blocks = new Map(embeddedBegan)
  // Typed code brings the words of every block.
  const shown = codeEditText === null ? null : parseBlocksCode(codeEditSnapshot)
  for (const entry of shown?.ok ? shown.entries : []) {
    if (entry.kind === 'new') continue
    const { id, name, type, content, tags } = entry
    blocks.set(id, { name, type, content, tags, ...embeddedBegan.get(id) } as Partial<BlockFields>)
  }
  return {
    ...activePrompt,
    category: promptCategory(activePrompt),
    ...(activePrompt.format === 'set' && { promptSteps: savedStepsOf(activePrompt) }),
    blocks: Object.fromEntries(blocks),
  }
}

function sharedFields(build: Build, { categories, hasTags }: SaveSettings) {
  return {
    name: titleToSave(build),
    description: build.description.trim(),
    category: categoryOf(build, categories),
    tags: tagsToSave(hasTags, build.activePrompt?.tags ?? [], build.composition.state.tags),
  }
}

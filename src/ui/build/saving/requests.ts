/** What a save sends of an item besides its blocks. */
import type { SaveMode } from '../../../shared/items.ts'
import type { PromptFromCodeInput, PromptPatch } from '../../../shared/schemas/prompts.ts'
import { tagsToSave } from '../../items/editTags.ts'
import { type Build, categoryOf, titleToSave } from '../composition/build.ts'

interface SaveSettings {
  /** Those that the person has set up. */
  categories: readonly string[]
  hasTags: boolean
}

export function promptFields(build: Build, saveMode: SaveMode, settings: SaveSettings) {
  const { buildKind, maxCharCount, activePrompt, promptFolderId } = build
  return {
    ...sharedFields(build, settings),
    kind: buildKind === 'skill' ? 'skill' : 'prompt',
    saveMode,
    maxCharCount,
    ...(!activePrompt && { folderId: promptFolderId }),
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

function sharedFields(build: Build, { categories, hasTags }: SaveSettings) {
  return {
    name: titleToSave(build),
    description: build.description.trim(),
    category: categoryOf(build, categories),
    tags: tagsToSave(hasTags, build.activePrompt?.tags ?? [], build.composition.state.tags),
  }
}

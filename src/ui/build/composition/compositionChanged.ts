import type { Prompt } from '../../../shared/items.ts'
import { promptCategory } from '../../../shared/text/categories.ts'
import { promptSetStepIncludes } from '../../../shared/text/promptSets.ts'
import { sameTags } from '../../items/editTags.ts'
import { skillValuesDirty } from '../../items/skills/draft.ts'
import { type Build, categoryOf, isSet, kindOfPrompt, savedStepsOf } from './build.ts'

/** Whether the person would lose anything. Names and descriptions count as typed. */
export function compositionChanged(build: Build, categories: readonly string[]): boolean {
  const { activePrompt, composition, promptName, description, buildKind, skill } = build
  const { entries, tags } = composition.state
  if (isSet(build)) {
    if (activePrompt) return differsFromSet(build, activePrompt)
    return entries.length > 0 || tags.length > 0 || promptName.trim() !== '' || hasLeftText(build)
  }

  const hasTypedCode = build.codeEditText !== null && build.codeEditText !== build.codeEditSnapshot
  const hasEdit = entries.some(
    (entry) => entry.kind === 'reference' && build.embeddedEdits.has(entry.blockId),
  )
  if (hasTypedCode || hasEdit) return true
  if (activePrompt) return differsFromPrompt(build, activePrompt, categories)
  return (
    entries.length > 0 ||
    tags.length > 0 ||
    promptName.trim() !== '' ||
    (buildKind === 'skill' && description.trim() !== '') ||
    skillValuesDirty(skill, undefined) ||
    hasLeftText(build)
  )
}

/** Of a new item: a text that was written in a block is only a step of undo or redo away. */
function hasLeftText({ composition: { past, future }, newBlockDrafts }: Build): boolean {
  return [...past, ...future].some(({ entries }) =>
    entries.some(({ instanceId }) => newBlockDrafts.get(instanceId)?.content.trim()),
  )
}

/** Whether others have made something else of the item than is shown. */
export function hasNews(
  build: Build,
  stored: Prompt | null,
  categories: readonly string[],
): boolean {
  const { activePrompt: shown } = build
  if (!shown || !stored || stored === shown) return false
  if (stored.updatedAt !== shown.updatedAt) return stored.updatedAt > shown.updatedAt
  // An older change of another computer that comes in late leaves the date as it is.
  const differsFrom = (activePrompt: Prompt) =>
    compositionChanged({ ...build, activePrompt }, categories)
  return !differsFrom(shown) && differsFrom(stored)
}

function differsFromSet(build: Build, saved: Prompt): boolean {
  const { entries, tags } = build.composition.state
  const steps = savedStepsOf(saved)
  return (
    entries.length !== steps.length ||
    entries.some((entry, index) => {
      const step = steps[index]
      const { includeStep, includeName } = promptSetStepIncludes(step)
      return (
        entry.kind !== 'step' ||
        entry.promptId !== step.promptId ||
        entry.includeStep !== includeStep ||
        entry.includeName !== includeName
      )
    }) ||
    !sameTags(tags, saved.tags) ||
    build.promptName !== saved.name ||
    build.description !== saved.description ||
    build.categoryPicked !== promptCategory(saved)
  )
}

function differsFromPrompt(build: Build, saved: Prompt, categories: readonly string[]): boolean {
  const { entries, tags } = build.composition.state
  const refs = saved.blockRefs ?? []
  return (
    entries.length !== refs.length ||
    entries.some((entry, index) => {
      const ref = refs[index]
      return (
        entry.kind !== 'reference' ||
        entry.blockId !== ref.blockId ||
        entry.includeName !== ref.includeName ||
        entry.includeType !== ref.includeType
      )
    }) ||
    !sameTags(tags, saved.tags) ||
    build.promptName !== saved.name ||
    build.description !== saved.description ||
    build.maxCharCount !== saved.maxCharCount ||
    build.buildKind !== kindOfPrompt(saved) ||
    categoryOf(build, categories) !== promptCategory(saved) ||
    skillValuesDirty(build.skill, saved.skill)
  )
}

import { useDeferredValue, useMemo } from 'react'
import { createSkillFiller } from '../../shared/skills/fillSkill.ts'
import { buildCanvasSkill } from '../items/skills/buildCanvasSkill.ts'
import { stateToFields } from '../items/skills/frontMatter.ts'
import { groupSkillMessages } from '../items/skills/messages.ts'
import { useLibraryVariables } from '../items/text/useLibraryVariables.ts'
import type { Build } from './composition/build.ts'
import { type CanvasBlocks, skillEntries } from './composition/canvasBlocks.ts'

const NO_MESSAGES = { problems: [], warnings: [] }

export type BuiltSkill = NonNullable<ReturnType<typeof useBuiltSkill>>

/**
 * The SKILL.md of the canvas, and what there is to say about it; null unless a Skill is built.
 * Typing doesn't wait for it.
 */
export function useBuiltSkill(
  build: Build,
  blocks: CanvasBlocks,
  libraryId: string,
  hasChanged: boolean,
) {
  const { variableMap } = useLibraryVariables(libraryId)
  const shown = useDeferredValue(build.buildKind === 'skill' ? build : null)
  // In an empty one, nobody has done anything wrong yet.
  const isBegun = hasChanged || build.activePrompt !== null
  return useMemo(() => {
    if (!shown) return null
    const { promptName, description, maxCharCount, skill } = shown
    const built = buildCanvasSkill({
      itemName: promptName,
      fields: stateToFields(skill.frontMatter),
      description,
      entries: skillEntries(shown, blocks),
      fill: createSkillFiller(variableMap, { useDefaults: true }).fill,
      maxDescription: maxCharCount,
    })
    const { problems, warnings } = isBegun ? built : NO_MESSAGES
    return { ...built, messages: groupSkillMessages(problems, warnings) }
  }, [shown, blocks, variableMap, isBegun])
}

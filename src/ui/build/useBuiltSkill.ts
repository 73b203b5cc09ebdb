import { useMemo } from 'react'
import { createSkillFiller } from '../../shared/skills/fillSkill.ts'
import { buildCanvasSkill } from '../items/skills/buildCanvasSkill.ts'
import { stateToFields } from '../items/skills/frontMatter.ts'
import { groupSkillMessages } from '../items/skills/messages.ts'
import { useLibraryVariables } from '../items/text/useLibraryVariables.ts'
import type { Build } from './composition/build.ts'
import { type CanvasBlocks, skillEntries } from './composition/canvasBlocks.ts'

export type BuiltSkill = NonNullable<ReturnType<typeof useBuiltSkill>>

/** The SKILL.md of the canvas, and what there is to say about it; null unless a Skill is built. */
export function useBuiltSkill(build: Build, blocks: CanvasBlocks, libraryId: string) {
  const { variableMap } = useLibraryVariables(libraryId)
  return useMemo(() => {
    const { buildKind, promptName, description, maxCharCount, skill } = build
    if (buildKind !== 'skill') return null
    const built = buildCanvasSkill({
      itemName: promptName,
      fields: stateToFields(skill.frontMatter),
      description,
      entries: skillEntries(build, blocks),
      fill: createSkillFiller(variableMap, { useDefaults: true }).fill,
      maxDescription: maxCharCount,
    })
    return { ...built, messages: groupSkillMessages(built.problems, built.warnings) }
  }, [build, blocks, variableMap])
}

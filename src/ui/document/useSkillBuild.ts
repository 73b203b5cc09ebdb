import { useDeferredValue, useMemo } from 'react'
import { createSkillFiller } from '../../shared/skills/fillSkill.ts'
import { useRestedText } from '../foundation/useRestedText.ts'
import { buildFilledSkill } from '../items/skills/buildCanvasSkill.ts'
import type { SkillDraft } from '../items/skills/draft.ts'
import { stateToFields } from '../items/skills/frontMatter.ts'
import { groupSkillMessages } from '../items/skills/messages.ts'
import { useLibraryVariables } from '../items/text/useLibraryVariables.ts'
import type { DocumentDraft } from './documentDraft.ts'

/** The SKILL.md that the draft makes, and what there is to say about it; typing doesn't wait for it. */
export function useSkillBuild(
  { name, text, description, maxCharCount }: DocumentDraft,
  { frontMatter }: SkillDraft,
  libraryId: string,
) {
  const { variableMap } = useLibraryVariables(libraryId)
  const input = useDeferredValue(
    useMemo(
      () => ({ name, description, maxCharCount, frontMatter }),
      [name, description, maxCharCount, frontMatter],
    ),
  )
  const instructions = useDeferredValue(useRestedText(text))
  return useMemo(() => {
    const build = buildFilledSkill({
      itemName: input.name,
      fields: stateToFields(input.frontMatter),
      description: input.description,
      form: 'static',
      instructions,
      fill: createSkillFiller(variableMap, { useDefaults: true }).fill,
      maxDescription: input.maxCharCount,
    })
    return { ...build, messages: groupSkillMessages(build.problems, build.warnings) }
  }, [input, instructions, variableMap])
}

import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useAnswer } from '../../foundation/useAnswer.ts'
import { chatSkillChoices, type SkillChoice, skillChoicesFor, skillState } from './skillChoices.ts'

/** The skills to choose from. What is archived is read only where the chat's own may be there. */
export function useChatSkills(skillId: string | null): readonly SkillChoice[] {
  const { prompts, folders, archivedPrompts, reloadArchived } = useAppData()
  const choices = chatSkillChoices(prompts)(folders)
  const isMissing = skillState(skillId, choices).kind === 'missing'
  useAnswer(async () => isMissing && (await reloadArchived()), [isMissing, skillId])
  return skillChoicesFor(skillId, choices, archivedPrompts)
}

import { useState } from 'react'
import { listWords } from '../../../shared/text/listWords.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { Message } from '../../foundation/controls/Message.tsx'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useAnswer } from '../../foundation/useAnswer.ts'
import type { OpenChat } from '../session/useChatSession.ts'
import { MISSING_SKILL, type SkillChoice, skillState } from './skillChoices.ts'

interface SkillNoteProps {
  chat: OpenChat
  skills: readonly SkillChoice[]
}

/** What isn't as the person may expect of the skill they have chosen, until they send something. */
export function SkillNote({ chat, skills }: SkillNoteProps) {
  const { activeId, skillId, messages, loading } = chat
  const [messagesBefore] = useState(messages.length)
  const state = skillState(skillId, skills)
  const isUnsent = !loading && messages.length === messagesBefore
  const isOwn = state.kind === 'chosen' && state.skill.group === 'skill'
  const names = useNamesWithoutValue(isUnsent && isOwn ? state.skill.id : null)
  // A chat that has begun goes on without its skill.
  const isRefused = state.kind === 'missing' && activeId === null
  if (!isRefused && names.length === 0) return null
  return (
    <div className="shrink-0 px-5 pb-2">
      <Message kind="info" className="mx-auto max-w-180">
        {isRefused ? MISSING_SKILL : withoutValueSentence(names)}
      </Message>
    </div>
  )
}

/** The variables of a Skill that its chat gets as they are written. */
function useNamesWithoutValue(skillId: string | null): readonly string[] {
  const { prompts, variables } = useAppData()
  const { answer } = useAnswer(skillId === null ? null : () => apiClient.prompts.resolve(skillId), [
    skillId,
    prompts,
    variables,
  ])
  if (!answer) return []
  const asked = answer.runtime.filter((variable) => variable.default === null)
  return [...asked.map(({ name }) => name), ...answer.unresolved]
}

function withoutValueSentence(names: readonly string[]): string {
  const have = names.length === 1 ? 'has no value' : 'have no values'
  const them = names.length === 1 ? 'it' : 'them'
  const written = listWords(names.map((name) => `{{${name}}}`))
  return `${written} ${have}, so the AI reads ${them} as written. Set a default value under Variables.`
}

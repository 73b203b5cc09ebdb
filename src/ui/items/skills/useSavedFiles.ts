import { useEffect, useEffectEvent } from 'react'
import type { SkillFileSummary } from '../../../shared/schemas/skills.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { useAnswer } from '../../foundation/useAnswer.ts'
import { useLatestCallback } from '../../foundation/useLatestCallback.ts'

/** How the list of a stored Skill's files comes into its form. */
export interface SavedFiles {
  /** They couldn't be read: until they can, they are neither changed nor saved. */
  haveFailed: boolean
  readAgain: () => void
}

/** Reads the files of a stored Skill whenever its form doesn't know them. */
export function useSavedFiles(
  /** Null: it isn't stored yet, and has none. */
  skillId: string | null,
  areKnown: boolean,
  onRead: (files: readonly SkillFileSummary[]) => void,
): SavedFiles {
  const { answer, problem, reload } = useAnswer(
    async () => (skillId === null || areKnown ? null : apiClient.prompts.files.list(skillId)),
    [skillId, areKnown],
  )
  const take = useEffectEvent(onRead)
  useEffect(() => {
    if (answer) take(answer)
  }, [answer])
  return { haveFailed: problem !== '', readAgain: useLatestCallback(reload) }
}

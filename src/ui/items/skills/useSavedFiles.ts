import { useEffect, useEffectEvent, useState } from 'react'
import type { Prompt } from '../../../shared/items.ts'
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

/** Reads the files of a stored Skill when its form doesn't know them, or others have changed it. */
export function useSavedFiles(
  /** As the lists have it; null: it isn't stored yet, and has no files. */
  skill: Pick<Prompt, 'id' | 'updatedAt'> | null,
  areKnown: boolean,
  onRead: (files: readonly SkillFileSummary[]) => void,
): SavedFiles {
  const { id = null, updatedAt } = skill ?? {}
  /** When the Skill was changed last before its files were read. */
  const [readOf, setReadOf] = useState<string>()
  const isFresh = areKnown && readOf === updatedAt
  const { answer, problem, reload } = useAnswer(
    async () => (id === null || isFresh ? null : apiClient.prompts.files.list(id)),
    [id, updatedAt, isFresh],
  )
  const take = useEffectEvent((files: readonly SkillFileSummary[]) => {
    setReadOf(updatedAt)
    onRead(files)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: a form that begins anew forgets them
  useEffect(() => {
    if (answer) take(answer)
  }, [answer, areKnown])
  return { haveFailed: problem !== '', readAgain: useLatestCallback(reload) }
}

import { useState } from 'react'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { useAnswer } from '../../foundation/useAnswer.ts'
import type { SkillFileDraft } from './files.ts'
import { useReturnedFile } from './SkillFileForm.tsx'

/** The text of a file in its dialog, read from the library when the form doesn't have it yet. */
export function useFileText(
  /** Null: a new one. */
  file: SkillFileDraft | null,
  skillId: string | null,
) {
  const returned = useReturnedFile(skillId)
  const [typed, setText] = useState(returned?.content ?? null)
  const unreadId = file?.text === null ? file.id : null
  const { answer, problem, loading } = useAnswer(
    async () => (skillId && unreadId ? apiClient.prompts.files.get(skillId, unreadId) : null),
    [skillId, unreadId],
  )
  const stored = answer && !answer.unreadable ? answer.text : null
  const lastText = unreadId ? stored : (file?.text ?? '')
  return {
    /** Null while it isn't there. What was typed outlasts the file. */
    text: typed ?? lastText,
    /** As the file had it before; null until that is known. */
    lastText: lastText ?? (loading ? null : ''),
    setText,
    problem: answer?.unreadable
      ? 'This file is damaged and can’t be read.'
      : problem && "This file couldn't be opened. Try again in a moment.",
  }
}

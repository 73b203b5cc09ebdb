import { memo, useDeferredValue } from 'react'
import { stripComments } from '../../../shared/text/comments.ts'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { useRestedText } from '../../foundation/useRestedText.ts'
import { TextStats } from './TextStats.tsx'
import { UnresolvedVariablesNotice } from './UnresolvedVariablesNotice.tsx'
import { useFinishedText } from './useFinishedText.ts'

interface TypedTextNotesProps {
  /** As it is written, with comments and variables. */
  text: string
  /** Whose variables it uses. */
  libraryId: string
  limit?: number | null
}

/** What stands under a text that is being written: its length once it is copied, and what is amiss. */
export function TypedTextNotes({ text, ...props }: TypedTextNotesProps) {
  // Typing never waits for it.
  return <Notes text={useDeferredValue(useRestedText(text))} {...props} />
}

const Notes = memo(({ text, libraryId, limit = null }: TypedTextNotesProps) => {
  const hasVariables = useFeature('variables')
  const { resolved, problem } = useFinishedText(stripComments(text), libraryId)
  if (!resolved) return <FieldError>{problem}</FieldError>
  return (
    <>
      <TextStats text={resolved.text} limit={limit} />
      {hasVariables && (
        <UnresolvedVariablesNotice names={resolved.unresolved} libraryId={libraryId} />
      )}
    </>
  )
})

import { memo } from 'react'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { TextStats } from '../../items/text/TextStats.tsx'
import { UnresolvedVariablesNotice } from '../../items/text/UnresolvedVariablesNotice.tsx'
import { MarkdownView } from '../../markdown/MarkdownView.tsx'

interface PreviewTextProps {
  /** As it is shown. */
  preview: string
  /** As it is copied. */
  text: string
  limit?: number | null
  unresolved: readonly string[]
  /** Whose variables it uses. */
  libraryId: string
  emptyMessage: string
}

/** A finished text, how long it is, and what is amiss. */
export const PreviewText = memo(
  ({ preview, text, limit = null, unresolved, libraryId, emptyMessage }: PreviewTextProps) => {
    const hasVariables = useFeature('variables')
    return (
      <>
        <div className="rounded-card border bg-chrome px-3.5 py-3">
          {text === '' ? (
            <p className="text-text-3">{emptyMessage}</p>
          ) : (
            <MarkdownView text={preview} keepBlankLines />
          )}
        </div>
        {text !== '' && <TextStats text={text} limit={limit} />}
        {hasVariables && <UnresolvedVariablesNotice names={unresolved} libraryId={libraryId} />}
      </>
    )
  },
)

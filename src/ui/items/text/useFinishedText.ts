import { useMemo } from 'react'
import { resolveMarkdown } from '../../../shared/markdown/resolveMarkdown.ts'
import { FilledTextTooLongError, type ResolvedText } from '../../../shared/text/variables.ts'
import { previewMarkdown } from './previewMarkdown.ts'
import { useLibraryVariables } from './useLibraryVariables.ts'

export type FinishedText =
  | { resolved: ResolvedText; preview: string; problem?: undefined }
  /** Its variables hold each other so often that no text can be made of it. */
  | { resolved: null; preview: ''; problem: string }

/** A text without comments, filled with the variables of its library, and how it is shown. */
export function useFinishedText(text: string, libraryId: string): FinishedText {
  const { variableMap } = useLibraryVariables(libraryId)
  return useMemo(() => finishText(() => resolveMarkdown(text, variableMap)), [text, variableMap])
}

export function finishText(resolve: () => ResolvedText): FinishedText {
  try {
    const resolved = resolve()
    return { resolved, preview: previewMarkdown(resolved) }
  } catch (error) {
    if (!(error instanceof FilledTextTooLongError)) throw error
    return { resolved: null, preview: '', problem: error.message }
  }
}

import { useMemo } from 'react'
import type { Block } from '../../shared/items.ts'
import { tidyBlockContent } from '../../shared/text/blocks.ts'
import { stripComments } from '../../shared/text/comments.ts'
import {
  FilledTextTooLongError,
  type ResolvedText,
  resolveVariables,
} from '../../shared/text/variables.ts'
import { previewMarkdown } from '../items/runtime/previewMarkdown.ts'
import { useLibraryVariables } from '../items/useLibraryVariables.ts'

type BlockText =
  | { resolved: ResolvedText; preview: string; problem?: undefined }
  /** Its variables hold each other so often that no text can be made of it. */
  | { resolved: null; preview: ''; problem: string }

/** The finished text of a stored block, and how it is shown. */
export function useBlockText({ content, libraryId }: Block): BlockText {
  const { variableMap } = useLibraryVariables(libraryId)
  return useMemo(() => {
    try {
      const resolved = resolveVariables(tidyBlockContent(stripComments(content)), variableMap)
      return { resolved, preview: previewMarkdown(resolved) }
    } catch (error) {
      if (!(error instanceof FilledTextTooLongError)) throw error
      return { resolved: null, preview: '', problem: error.message }
    }
  }, [content, variableMap])
}

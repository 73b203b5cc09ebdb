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

const DAMAGED =
  'This block’s text is damaged and can’t be read. Its version history may still have it.'

type BlockText =
  | { resolved: ResolvedText; preview: string; problem?: undefined }
  /** It is damaged, or its variables hold each other so often that no text can be made of it. */
  | { resolved: null; preview: ''; problem: string }

/** The finished text of a stored block, and how it is shown. */
export function useBlockText({ content, libraryId, unreadable }: Block): BlockText {
  const { variableMap } = useLibraryVariables(libraryId)
  return useMemo(() => {
    if (unreadable) return { resolved: null, preview: '', problem: DAMAGED }
    try {
      const resolved = resolveVariables(tidyBlockContent(stripComments(content)), variableMap)
      return { resolved, preview: previewMarkdown(resolved) }
    } catch (error) {
      if (!(error instanceof FilledTextTooLongError)) throw error
      return { resolved: null, preview: '', problem: error.message }
    }
  }, [content, unreadable, variableMap])
}

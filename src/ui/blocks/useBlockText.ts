import type { Block } from '../../shared/items.ts'
import { tidyBlockContent } from '../../shared/text/blocks.ts'
import { stripComments } from '../../shared/text/comments.ts'
import { type FinishedText, useFinishedText } from '../items/text/useFinishedText.ts'

const DAMAGED: FinishedText = {
  resolved: null,
  preview: '',
  problem: 'This block’s text is damaged and can’t be read. Its version history may still have it.',
}

/** The finished text of a stored block, and how it is shown. */
export function useBlockText({ content, libraryId, unreadable }: Block): FinishedText {
  const finished = useFinishedText(tidyBlockContent(stripComments(content)), libraryId)
  return unreadable ? DAMAGED : finished
}

import { resolveMarkdown } from '../../../shared/markdown/resolveMarkdown.ts'
import type { ResolvedPrompt } from '../../../shared/schemas/prompts.ts'
import { tidyBlockContent } from '../../../shared/text/blocks.ts'
import { stripComments } from '../../../shared/text/comments.ts'
import { buildVariableMap, type ResolvedText } from '../../../shared/text/variables.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { ApiError } from '../../foundation/api/request.ts'
import type { ArtifactEntry } from '../../library/entries/entries.ts'

/** A block or prompt as it reads once it is used. */
export type FinishedEntry = ResolvedText & Partial<Omit<ResolvedPrompt, keyof ResolvedText>>

/**
 * Read anew for each copy: the lists may be half a minute old, and a block may have changed without
 * its prompt, as may a variable.
 */
export async function readFinished(
  { kind, id }: Pick<ArtifactEntry, 'kind' | 'id'>,
  values?: Record<string, string>,
): Promise<FinishedEntry> {
  if (kind === 'prompt') {
    const resolved = await apiClient.prompts.resolve(id, values)
    if (!resolved) throw new ApiError('This prompt could not be read.')
    return resolved
  }
  const [block, variables] = await Promise.all([
    apiClient.blocks.get(id),
    apiClient.variables.news(''),
  ])
  if (block.unreadable) throw new ApiError('This block’s text is damaged and can’t be read.')
  const own = variables.items.filter(({ libraryId }) => libraryId === block.libraryId)
  return resolveMarkdown(tidyBlockContent(stripComments(block.content)), buildVariableMap(own))
}

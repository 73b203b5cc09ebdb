import type { ResolvedPrompt } from '../../../../shared/schemas/prompts.ts'
import { tidyBlockContent } from '../../../../shared/text/blocks.ts'
import { stripComments } from '../../../../shared/text/comments.ts'
import {
  buildVariableMap,
  type ResolvedText,
  resolveVariables,
} from '../../../../shared/text/variables.ts'
import { apiClient } from '../../../foundation/api/apiClient.ts'
import { ApiError } from '../../../foundation/api/request.ts'
import type { ArtifactEntry } from '../../../library/entries/entries.ts'

/** A block or prompt as it reads once it is used. */
export type FinishedEntry = ResolvedText & Partial<Omit<ResolvedPrompt, keyof ResolvedText>>

/** Built anew each time: a block may have changed without its prompt, and so may a variable. */
export async function readFinished(
  { kind, id }: ArtifactEntry,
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
  return resolveVariables(tidyBlockContent(stripComments(block.content)), buildVariableMap(own))
}

/** How the finished text of an entry goes on. */
export type CopyPlan =
  /** As it is written: a document or a Skill. */
  | { kind: 'source'; text: string }
  | { kind: 'text'; text: string }
  /** Some of its variables ask each time. */
  | { kind: 'ask' }
  /** A Skill that can't be used yet. */
  | { kind: 'refused'; problems: string[] }

export function planCopy(finished: FinishedEntry, isAnswered = false): CopyPlan {
  const { text, format, skill, runtime, template } = finished
  if (format === 'markdown') return { kind: 'source', text }
  if (skill) {
    if (!isAnswered && runtime.length > 0) return { kind: 'ask' }
    const problems = skill.problems.map(({ message }) => message)
    return problems.length > 0 ? { kind: 'refused', problems } : { kind: 'source', text }
  }
  return template && runtime.length > 0 ? { kind: 'ask' } : { kind: 'text', text }
}

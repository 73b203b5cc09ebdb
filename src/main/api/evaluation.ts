import { aiAssistTextLimit } from '../../shared/ai/limits.ts'
import type { EntityType } from '../../shared/items.ts'
import { blockForEvaluation, promptForEvaluation } from '../library/prompts/evaluation.ts'
import { HttpError } from './errors.ts'
import { NOT_FOUND, notFound, requireLibraryOf } from './requestHelpers.ts'

/** A saved item as AI grading reads it, refused when there is nothing or too much to read. */
export function itemToEvaluate(type: EntityType, id: string) {
  const libraryId = requireLibraryOf(type, id, NOT_FOUND[type])
  const read = type === 'block' ? blockForEvaluation : promptForEvaluation
  const item = read(id, libraryId) ?? notFound(NOT_FOUND[type])

  const noun = nounOf(item.kind)
  if (item.text.trim() === '') {
    throw new HttpError(400, `This ${noun} has no text to evaluate yet.`)
  }
  const limit = aiAssistTextLimit('grade', item.kind)
  if (item.text.length > limit) {
    const characters = limit.toLocaleString()
    throw new HttpError(
      400,
      `This ${noun} is too long to evaluate: AI assist works on text up to ${characters} characters.`,
    )
  }
  return item
}

function nounOf(kind: string): string {
  if (kind === 'block') return 'block'
  return kind === 'markdownDoc' ? 'document' : 'prompt'
}

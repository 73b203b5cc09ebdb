import { aiAssistTextLimit } from '../../shared/ai/limits.ts'
import { AppError } from '../../shared/errors.ts'
import type { EntityType } from '../../shared/items.ts'
import type { EvaluationItem } from '../../shared/schemas/ai.ts'
import { isLibraryVisible } from '../storage/libraries.ts'
import { libraryOfItem } from './moves.ts'
import { blockForEvaluation, promptForEvaluation } from './prompts/evaluation.ts'

/** A saved item as AI grading reads it, refused when there is nothing or too much to read. */
export function itemToEvaluate(type: EntityType, id: string): EvaluationItem {
  const libraryId = libraryOfItem(type, id)
  const read = type === 'block' ? blockForEvaluation : promptForEvaluation
  const item = libraryId !== null && isLibraryVisible(libraryId) ? read(id, libraryId) : null
  if (!item) throw new AppError(404, type === 'block' ? 'Block not found' : 'Prompt not found')

  const noun = nounOf(item.kind)
  if (item.text.trim() === '') {
    throw new AppError(400, `This ${noun} has no text to evaluate yet.`)
  }
  const limit = aiAssistTextLimit('grade', item.kind)
  if (item.text.length > limit) {
    const characters = limit.toLocaleString('en')
    throw new AppError(
      400,
      `This ${noun} is too long to evaluate: AI assist works on text up to ${characters} characters.`,
    )
  }
  return item
}

function nounOf(kind: EvaluationItem['kind']): string {
  if (kind === 'block') return 'block'
  return kind === 'markdownDoc' ? 'document' : 'prompt'
}

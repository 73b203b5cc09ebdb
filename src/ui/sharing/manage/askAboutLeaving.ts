import { listWords } from '../../../shared/text/listWords.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'

/**
 * What becomes of one's own prompts when a library leaves this computer, for the question before it.
 * Empty when none uses its blocks.
 */
export async function whatOwnPromptsKeep(libraryId: string): Promise<string> {
  return keptTextsSentence(
    (await apiClient.libraries.ownPrompts(libraryId)).map(({ name }) => name),
  )
}

const MOST_NAMES = 5

function keptTextsSentence(names: readonly string[]): string {
  if (names.length === 0) return ''
  const shown = names.slice(0, MOST_NAMES).map((name) => `“${name}”`)
  if (names.length > MOST_NAMES) shown.push(`${names.length - MOST_NAMES} more`)
  const list = listWords(shown)
  return names.length === 1
    ? `Your own prompt ${list} uses blocks from it. It keeps their texts as blocks of its own, on your other computers too.`
    : `Your own prompts ${list} use blocks from it. They keep the texts as blocks of their own, on your other computers too.`
}

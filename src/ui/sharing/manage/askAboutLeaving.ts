import { listWords } from '../../../shared/text/listWords.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'

/** For a computer that isn't in the library any more. */
export const BACK_IF_LET_IN = 'You get it back only if this computer is let in again.'

/** What stays when a team's library leaves this computer, for the question before it. Empty when nothing does. */
export async function whatStaysHere(libraryId: string): Promise<string> {
  const [unshared, kept] = await Promise.all([
    apiClient.libraries.unshared(libraryId),
    whatOwnPromptsKeep(libraryId),
  ])
  return [copiedSentence(unshared.map(({ name }) => name)), kept].filter(Boolean).join(' ')
}

function copiedSentence(names: readonly string[]): string {
  if (names.length === 0) return ''
  return `What only you have of ${listNames(names)}, such as comments that stayed with you or changes that wait to be sent, is copied to your personal library.`
}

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

function listNames(names: readonly string[]): string {
  const shown = names.slice(0, MOST_NAMES).map((name) => `“${name}”`)
  if (names.length > MOST_NAMES) shown.push(`${names.length - MOST_NAMES} more`)
  return listWords(shown)
}

function keptTextsSentence(names: readonly string[]): string {
  if (names.length === 0) return ''
  const list = listNames(names)
  return names.length === 1
    ? `Your own prompt ${list} uses blocks from it. It keeps their texts as blocks of its own, on your other computers too.`
    : `Your own prompts ${list} use blocks from it. They keep the texts as blocks of their own, on your other computers too.`
}

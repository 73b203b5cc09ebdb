import { matchesSearch } from '../../shared/text/search.ts'
import { hasTag } from '../../shared/text/tags.ts'
import { collectTags } from '../library/entries/tags.ts'

type Tagged = Parameters<typeof collectTags>[0]

const MAX_SUGGESTIONS = 6

/** The tags in use that hold the typed text and that the item doesn't have yet. */
export function suggestTags(
  typed: string,
  tags: readonly string[],
  blocks: Tagged,
  prompts: Tagged,
): string[] {
  if (typed.trim() === '') return []
  return collectTags(blocks, prompts)
    .filter((tag) => !hasTag(tags, tag) && matchesSearch(typed, tag))
    .slice(0, MAX_SUGGESTIONS)
}

/** Their order doesn't count. */
export function sameTags(a: readonly string[], b: readonly string[]): boolean {
  return a.length === b.length && a.every((tag) => b.includes(tag))
}

/** What a save sends: while tags are switched off, an item keeps those that it has. */
export function tagsToSave(
  areTagsOn: boolean,
  currentTags: readonly string[],
  editedTags: readonly string[],
): string[] {
  return [...(areTagsOn ? editedTags : currentTags)]
}

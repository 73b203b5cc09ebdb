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
  const query = typed.trim().toLowerCase()
  if (query === '') return []
  return collectTags(blocks, prompts)
    .filter((tag) => !tags.includes(tag) && tag.toLowerCase().includes(query))
    .slice(0, MAX_SUGGESTIONS)
}

/** The very same list when the text adds nothing. */
export function withTag(tags: readonly string[], text: string): readonly string[] {
  const tag = text.trim()
  return tag === '' || tags.includes(tag) ? tags : [...tags, tag]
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

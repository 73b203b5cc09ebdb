import { readsTheSame } from './readingKey.ts'

/** The very same list when the text adds nothing. */
export function withTag(tags: readonly string[], text: string): readonly string[] {
  const tag = text.trim()
  return tag === '' || hasTag(tags, tag) ? tags : [...tags, tag]
}

export function hasTag(tags: readonly string[], tag: string): boolean {
  return tags.some((other) => readsTheSame(other, tag))
}

import { readingKey } from '../../../shared/text/readingKey.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { compareText } from '../../foundation/textOrder.ts'

interface Tagged {
  tags: readonly string[]
}

/** Every tag in use. Spellings that read the same are one tag, shown as most items have it. */
export function collectTags(blocks: readonly Tagged[], prompts: readonly Tagged[]): string[] {
  const spellings = new Map<string, number>()
  for (const { tags } of [...blocks, ...prompts]) {
    for (const tag of tags) spellings.set(tag, (spellings.get(tag) ?? 0) + 1)
  }
  const shown = new Map<string, string>()
  for (const [tag, count] of [...spellings].sort(([a], [b]) => compareText(a, b))) {
    const key = readingKey(tag)
    const known = shown.get(key)
    if (known === undefined || spellings.get(known)! < count) shown.set(key, tag)
  }
  return [...shown.values()]
}

/** How many of these items carry a tag. */
export function tagUsage(
  tag: string,
  blocks: readonly Tagged[],
  prompts: readonly Tagged[],
): { blocks: number; prompts: number } {
  const key = readingKey(tag)
  return { blocks: tagCounts(blocks).get(key) ?? 0, prompts: tagCounts(prompts).get(key) ?? 0 }
}

/** For every tag at once: a search asks for many. */
const tagCounts = cachedPer((items: readonly Tagged[]) => {
  const counts = new Map<string, number>()
  for (const { tags } of items) {
    for (const key of new Set(tags.map(readingKey))) counts.set(key, (counts.get(key) ?? 0) + 1)
  }
  return counts
})

import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { compareText } from '../../foundation/textOrder.ts'

interface Tagged {
  tags: readonly string[]
}

/** Every tag in use; two spellings that differ in case are two tags. */
export function collectTags(blocks: readonly Tagged[], prompts: readonly Tagged[]): string[] {
  return [...new Set([...blocks, ...prompts].flatMap(({ tags }) => tags))].sort(compareText)
}

/** How many of these items carry a tag. */
export function tagUsage(
  tag: string,
  blocks: readonly Tagged[],
  prompts: readonly Tagged[],
): { blocks: number; prompts: number } {
  return { blocks: tagCounts(blocks).get(tag) ?? 0, prompts: tagCounts(prompts).get(tag) ?? 0 }
}

/** For every tag at once: a search asks for many. */
const tagCounts = cachedPer((items: readonly Tagged[]) => {
  const counts = new Map<string, number>()
  for (const { tags } of items) {
    for (const tag of new Set(tags)) counts.set(tag, (counts.get(tag) ?? 0) + 1)
  }
  return counts
})

import { readingKey } from '../../../shared/text/readingKey.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { changedPart } from '../../foundation/longLists/changedPart.ts'
import { compareText } from '../../foundation/textOrder.ts'

interface Tagged {
  tags: readonly string[]
}

/** Every tag in use. Spellings that read the same are one tag, shown as most items have it. */
export function collectTags(blocks: readonly Tagged[], prompts: readonly Tagged[]): string[] {
  const spellings = new Map(countInBlocks(blocks))
  for (const [tag, count] of countInPrompts(prompts)) {
    spellings.set(tag, (spellings.get(tag) ?? 0) + count)
  }
  const shown = new Map<string, string>()
  for (const [tag, count] of [...spellings].sort(([a], [b]) => compareText(a, b))) {
    const key = readingKey(tag)
    const known = shown.get(key)
    if (known === undefined || spellings.get(known)! < count) shown.set(key, tag)
  }
  return [...shown.values()]
}

const countInBlocks = createSpellingCount()
const countInPrompts = createSpellingCount()

/** Each change of an item asks for the tags again: only what has changed is counted. */
function createSpellingCount() {
  let last: readonly Tagged[] = []
  const counts = new Map<string, number>()
  const count = (items: readonly Tagged[], step: 1 | -1) => {
    for (const tag of items.flatMap(({ tags }) => tags)) {
      const sum = (counts.get(tag) ?? 0) + step
      if (sum === 0) counts.delete(tag)
      else counts.set(tag, sum)
    }
  }
  return (items: readonly Tagged[]): ReadonlyMap<string, number> => {
    const { start, end } = changedPart(last, items)
    count(items.slice(start, end), 1)
    count(last.slice(start, end - items.length + last.length), -1)
    last = items
    return counts
  }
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

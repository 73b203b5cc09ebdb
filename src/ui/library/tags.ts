import { compareText } from './textOrder.ts'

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
  const count = (items: readonly Tagged[]) => items.filter(({ tags }) => tags.includes(tag)).length
  return { blocks: count(blocks), prompts: count(prompts) }
}

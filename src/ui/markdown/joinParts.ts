import type { Token } from 'marked'

const SHORTEST = 500
const LONGEST = 2000

/**
 * Joins the blocks of a text to the parts in which it is drawn: each fast enough to be drawn
 * with every key. A part begins at a heading, so that an edit moves no borders but the next
 * ones. `isOpen` tells whether a block needs what follows it.
 */
export function joinParts(blocks: readonly Token[], isOpen: (block: Token) => boolean): string[] {
  const parts: string[] = []
  let part = ''
  let isWhole = true
  for (const block of blocks) {
    const isFull = part.length >= (block.type === 'heading' ? SHORTEST : LONGEST)
    if (isWhole && isFull && block.type !== 'space') {
      parts.push(part)
      part = ''
    }
    part += block.raw
    isWhole = !isOpen(block)
  }
  return [...parts, part]
}

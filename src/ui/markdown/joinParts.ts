import type { MarkdownIt as Parser, Token } from 'markdown-it'

const SHORTEST = 500
const LONGEST = 2000

/** An outermost block of a text, with all that stands up to the next one. */
export interface Block {
  type: string
  raw: string
}

export function blocksOf(parser: Parser, markdown: string, env = {}): Block[] {
  const tokens: Token[] = []
  parser.block.parse(markdown, parser, env, tokens)
  const lines = [0]
  for (const { index } of markdown.matchAll(/\n/g)) lines.push(index + 1)
  const blocks = tokens.filter(({ level, nesting }) => level === 0 && nesting >= 0)
  const starts = blocks.map(({ map }, index) => (index === 0 ? 0 : lines[map![0]]))
  return blocks.map(({ type }, index) => ({
    type,
    raw: markdown.slice(starts[index], starts[index + 1]),
  }))
}

/**
 * Joins the blocks of a text to the parts in which it is drawn: each fast enough to be drawn
 * with every key. A part begins at a heading, so that an edit moves no borders but the next
 * ones. `isOpen` tells whether a block needs what follows it.
 */
export function joinParts(blocks: readonly Block[], isOpen: (block: Block) => boolean): string[] {
  const parts: string[] = []
  let part = ''
  let isWhole = true
  for (const block of blocks) {
    const isFull = part.length >= (block.type === 'heading_open' ? SHORTEST : LONGEST)
    if (isWhole && isFull) {
      parts.push(part)
      part = ''
    }
    part += block.raw
    isWhole = !isOpen(block)
  }
  return [...parts, part]
}

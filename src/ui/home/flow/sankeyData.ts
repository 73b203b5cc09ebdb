import type { ListedBlock, ListedPrompt, SkillFields } from '../../../shared/items.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { promptsReferencingBlock } from '../../library/entries/usedBy.ts'
import { ranked } from '../ranked.ts'

export interface SankeyNode {
  id: string
  name: string
  skill?: SkillFields | null
  kind: 'block' | 'prompt'
  libraryId: string
}

/** What flows between the two columns of the chart; each link joins two of its nodes. */
export interface SankeyData {
  left: readonly SankeyNode[]
  right: readonly SankeyNode[]
  links: readonly SankeyLink[]
}

export interface SankeyLink {
  /** On the left. */
  source: SankeyNode
  /** On the right. */
  target: SankeyNode
}

interface Items {
  blocks: readonly ListedBlock[]
  prompts: readonly ListedPrompt[]
}

/**
 * Which blocks flow into which dynamic prompts, or the other way round: the items on the left that
 * have the most links, up to the limit, and all that they are linked with.
 */
export function computeSankeyData(
  items: Items,
  limit = Number.POSITIVE_INFINITY,
  reversed = false,
): SankeyData {
  return reversed ? promptsToBlocks(items, limit) : blocksToPrompts(items, limit)
}

function blocksToPrompts({ blocks, prompts }: Items, limit: number): SankeyData {
  const usersOf = ({ id }: { id: string }) => promptsReferencingBlock(id, prompts)
  const left = mostLinked(blocks, (block) => usersOf(block).length, limit).map(blockNode)
  const users = new Set(left.flatMap(usersOf))
  const nodes = new Map(
    prompts.filter((prompt) => users.has(prompt)).map((prompt) => [prompt, promptNode(prompt)]),
  )
  return {
    left,
    right: [...nodes.values()],
    links: left.flatMap((source) =>
      usersOf(source).map((prompt) => ({ source, target: nodes.get(prompt)! })),
    ),
  }
}

function promptsToBlocks({ blocks, prompts }: Items, limit: number): SankeyData {
  const shared = new Map(blocks.map((block) => [block.id, block]))
  // A block that is used twice is linked once; one that isn't shared or isn't there, never.
  const usesOf = cachedPer(({ saveMode, blockRefs = [] }: ListedPrompt) =>
    saveMode === 'dynamic'
      ? [...new Set(blockRefs.map(({ blockId }) => shared.get(blockId)))].filter(
          (block) => block !== undefined,
        )
      : [],
  )
  const top = mostLinked(prompts, (prompt) => usesOf(prompt).length, limit)
  const used = new Set(top.flatMap(usesOf))
  const nodes = new Map(
    blocks.filter((block) => used.has(block)).map((block) => [block, blockNode(block)]),
  )
  const left = top.map((prompt) => ({ prompt, source: promptNode(prompt) }))
  return {
    left: left.map(({ source }) => source),
    right: [...nodes.values()],
    links: left.flatMap(({ prompt, source }) =>
      usesOf(prompt).map((block) => ({ source, target: nodes.get(block)! })),
    ),
  }
}

export function nodesOf({ left, right }: SankeyData): SankeyNode[] {
  return [...left, ...right]
}

/** What is joined to one node, and nothing else. */
export function filterSankeyThroughNode(data: SankeyData, id: string): SankeyData {
  const links = data.links.filter(({ source, target }) => source.id === id || target.id === id)
  const ends = new Set(links.flatMap(({ source, target }) => [source, target]))
  const isEnd = (node: SankeyNode) => ends.has(node)
  return { left: data.left.filter(isEnd), right: data.right.filter(isEnd), links }
}

/** Without those that have no link at all. */
function mostLinked<Item extends { name: string }>(
  items: readonly Item[],
  countOf: (item: Item) => number,
  limit: number,
): Item[] {
  return ranked(items, countOf, { sortDir: 'desc', limit })
    .filter(({ count }) => count > 0)
    .map(({ item }) => item)
}

function blockNode({ id, name, libraryId }: ListedBlock): SankeyNode {
  return { id, name, kind: 'block', libraryId }
}

function promptNode({ id, name, skill, libraryId }: ListedPrompt): SankeyNode {
  return { id, name, skill, kind: 'prompt', libraryId }
}

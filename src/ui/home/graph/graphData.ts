/*
 * Turns the library into nodes and links for the graph views. Nodes are added in stages, variables
 * first, then blocks, prompts and chats, and links are made along the way through one shared
 * helper that drops a link whose ends aren't both there yet. The order of the stages therefore
 * decides which links exist. Switching off a kind mostly means not adding its nodes, after which
 * links to them fall away by themselves.
 */
import type { ChatSummary } from '../../../shared/chat/chats.ts'
import type { GraphShow } from '../../../shared/home/widgets.ts'
import type { Block, Prompt } from '../../../shared/items.ts'
import type { LibraryVariable } from '../../../shared/schemas/variables.ts'
import { type PromptKindId, promptKind } from '../../../shared/text/categories.ts'
import { readingKey } from '../../../shared/text/readingKey.ts'
import { lookupByName } from '../../../shared/text/variables.ts'
import { blockVariableNames, promptVariableNames } from '../../../shared/text/variableUsage.ts'
import { cachedPer } from '../../foundation/longLists/cachedPer.ts'
import { type GraphData, type GraphLink, type GraphNode, ratingLabel } from './graphNodes.ts'

export interface GraphInput {
  /** Embedded ones too: they are no nodes, but link their prompt with their variables. */
  blocks: readonly Block[]
  prompts: readonly Prompt[]
  variables: readonly Pick<LibraryVariable, 'id' | 'name' | 'libraryId'>[]
  chats: readonly Pick<ChatSummary, 'id' | 'title' | 'promptIds'>[]
  show: GraphShow
}

// Reading all the texts of a large library takes a while, and most stay as they are.
export const namesInBlock = cachedPer(({ content }: Block) => blockVariableNames(content))
export const namesInPrompt = cachedPer(({ staticText, format }: Prompt) =>
  promptVariableNames(staticText, format),
)

const PROMPT_NODE_KIND = {
  dynamic: 'dynamicPrompt',
  set: 'dynamicPrompt',
  static: 'staticPrompt',
  markdown: 'markdown',
} as const satisfies Record<PromptKindId, GraphNode['kind']>

/**
 * Set prompts count as dynamic ones, so one switch governs both.
 */
const SHOW_FOR_PROMPT_KIND = {
  dynamicPrompt: 'dynamicPrompts',
  staticPrompt: 'staticPrompts',
  markdown: 'markdown',
} as const satisfies Record<string, keyof GraphShow>

const blockKey = (id: string) => `block:${id}`
const promptKey = (id: string) => `prompt:${id}`

/** The library as a network: its items, and what they use and carry. */
export function computeGraphData({
  blocks,
  prompts,
  variables,
  chats,
  show,
}: GraphInput): GraphData {
  const { nodes, links, add, link } = startGraph()
  // Maps a variable's name to its node key; link ignores a name that yields undefined.
  const variableKey = lookupByName(variables.map(({ id, name }) => [name, `variable:${id}`]))

  function linkVariables(key: string, names: readonly string[]) {
    for (const name of names) link(key, variableKey(name))
  }
  function linkMarks(key: string, { tags, favorite, rating }: Block | Prompt) {
    if (show.tags) {
      // Tags with the same reading key share one node, which shows the spelling met first.
      for (const tag of tags)
        link(key, add({ key: `tag:${readingKey(tag)}`, kind: 'tag', name: tag, ref: tag }))
    }
    if (show.favorites && favorite) {
      link(key, add({ key: 'favorites', kind: 'favorites', name: 'Favorites', ref: '' }))
    }
    // A rating of null or 0 makes no node, nor does one above 5.
    if (show.ratings && rating !== null && rating >= 1 && rating <= 5) {
      const ref = String(rating)
      link(key, add({ key: `rating:${ref}`, kind: 'rating', name: ratingLabel(rating), ref }))
    }
  }

  // Must come before blocks and prompts, whose links need the variable nodes to exist.
  if (show.variables) {
    for (const { id, name, libraryId } of variables) {
      add({ key: `variable:${id}`, kind: 'variable', name, ref: id, libraryId })
    }
  }

  // Filled even when blocks are hidden, because prompts still need the variables of their embedded
  // blocks.
  const embedded = new Map<string, Block>()
  for (const block of blocks) {
    if (block.scopedToPromptId !== null) embedded.set(block.id, block)
    else if (show.blocks) {
      const { id, name, libraryId } = block
      const key = add({ key: blockKey(id), kind: 'block', name, ref: id, libraryId })
      if (show.variables) linkVariables(key, namesInBlock(block))
      linkMarks(key, block)
    }
  }

  for (const prompt of prompts) {
    const { id, name, skill, libraryId, format, saveMode, blockRefs = [] } = prompt
    const kind = PROMPT_NODE_KIND[promptKind(format, saveMode)]
    // A hidden prompt never becomes a node, so links to it from sets and chats are dropped later
    // on.
    if (!show[SHOW_FOR_PROMPT_KIND[kind]]) continue
    const key = add({ key: promptKey(id), kind, name, skill, ref: id, libraryId })
    if (kind === 'dynamicPrompt') {
      // References to embedded, hidden or absent blocks find no node here and leave no link.
      for (const { blockId } of blockRefs) link(key, blockKey(blockId))
      for (const { blockId } of show.variables ? blockRefs : []) {
        const block = embedded.get(blockId)
        // An embedded block counts only for the prompt it belongs to, and only while that prompt
        // refers to it. Its variables are linked to the prompt itself.
        if (block?.scopedToPromptId === id) linkVariables(key, namesInBlock(block))
      }
    } else if (show.variables) linkVariables(key, namesInPrompt(prompt))
    linkMarks(key, prompt)
  }

  // Only now are all prompts there that a set can lead to.
  for (const { id, format, promptIds = [] } of prompts) {
    // Steps that lead to the set itself, to an absent prompt or to one already linked add nothing.
    if (format === 'set') for (const step of promptIds) link(promptKey(id), promptKey(step))
  }
  for (const { id, title, promptIds } of show.chats ? chats : []) {
    const key = add({ key: `chat:${id}`, kind: 'chat', name: title || 'New chat', ref: id })
    for (const promptId of promptIds) link(key, promptKey(promptId))
  }

  if (show.unconnected) return { nodes: [...nodes.values()], links }
  // Nodes are judged by the finished links, so this has to come last. A variable used only by
  // hidden items goes too.
  const linked = new Set(links.flatMap(({ source, target }) => [source, target]))
  return { nodes: [...nodes.values()].filter(({ key }) => linked.has(key)), links }
}

function startGraph() {
  // A Map keeps the order of insertion, which becomes the order of the nodes in the result.
  const nodes = new Map<string, GraphNode>()
  const links: GraphLink[] = []
  const pairs = new Set<string>()

  /** The first with a key stays. */
  function add(node: GraphNode): string {
    if (!nodes.has(node.key)) nodes.set(node.key, node)
    return node.key
  }
  /** Once for each pair, whichever way round, and only where both are there. */
  function link(source: string, target: string | undefined) {
    if (target === undefined || source === target || !nodes.has(source) || !nodes.has(target))
      return
    // Sorting the two keys gives both directions the same pair: a set that contains another and is
    // contained in it gets one line, in the direction that came first. The line break keeps the
    // two keys apart.
    const pair = source < target ? `${source}\n${target}` : `${target}\n${source}`
    if (pairs.has(pair)) return
    pairs.add(pair)
    links.push({ source, target })
  }
  return { nodes, links, add, link }
}

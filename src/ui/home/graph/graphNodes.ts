import { cutText } from '../../../shared/cutText.ts'
import type { SkillFields } from '../../../shared/items.ts'

/** What a dot of the graph stands for, and the words that name it. */
export const KIND_LABEL = {
  block: 'Block',
  dynamicPrompt: 'Dynamic Prompt',
  staticPrompt: 'Static Prompt',
  markdown: 'Markdown Document',
  chat: 'Chat',
  variable: 'Variable',
  tag: 'Tag',
  favorites: 'Favorites',
  rating: 'Rating',
} as const

type NodeKind = keyof typeof KIND_LABEL

export interface GraphNode {
  /** Its own among the nodes of a graph, and the same in the next one. */
  key: string
  kind: NodeKind
  name: string
  skill?: SkillFields | null
  /** The id of the item or chat, the tag, or the number of stars. */
  ref: string
  /** Of an item that lies in one. */
  libraryId?: string
}

/** Two nodes by their keys: an item, then what it uses or carries. */
export interface GraphLink {
  source: string
  target: string
}

/** No two links join the same nodes, and none joins a node with itself. */
export interface GraphData {
  nodes: readonly GraphNode[]
  links: readonly GraphLink[]
}

/** They stand for no single thing. */
export const NOT_OPENABLE: ReadonlySet<NodeKind> = new Set(['favorites', 'rating'])

/** What is faded while a node is active, in both views. */
export const DIMMED_OPACITY = 0.15

const HUBS: ReadonlySet<NodeKind> = new Set(['tag', 'favorites', 'rating'])
const LABEL_MAX_CHARS = 24

/** Whether it gathers many items. */
export function isHub({ kind }: GraphNode): boolean {
  return HUBS.has(kind)
}

export function nodeTitle({ name, kind }: GraphNode): string {
  return NOT_OPENABLE.has(kind) ? name : `${name} (${KIND_LABEL[kind]})`
}

export function truncateLabel(name: string): string {
  return name.length > LABEL_MAX_CHARS ? `${cutText(name, LABEL_MAX_CHARS - 1)}…` : name
}

export function ratingLabel(stars: number): string {
  return stars === 1 ? '1 star' : `${stars} stars`
}

/** How many links each node has; one without any isn't in it. */
export function degreeByKey({ links }: GraphData): Map<string, number> {
  const degrees = new Map<string, number>()
  for (const { source, target } of links) {
    for (const key of [source, target]) degrees.set(key, (degrees.get(key) ?? 0) + 1)
  }
  return degrees
}

/** A node and all that it is linked with. */
export function neighborKeys({ links }: GraphData, key: string): ReadonlySet<string> {
  const keys = new Set([key])
  for (const { source, target } of links) {
    if (source === key) keys.add(target)
    else if (target === key) keys.add(source)
  }
  return keys
}

/** The part of a graph around one node, with the links among its neighbours too. */
export function filterGraphToNeighbors(data: GraphData, key: string): GraphData {
  if (!data.nodes.some((node) => node.key === key)) return data
  const kept = neighborKeys(data, key)
  return {
    nodes: data.nodes.filter((node) => kept.has(node.key)),
    links: data.links.filter(({ source, target }) => kept.has(source) && kept.has(target)),
  }
}

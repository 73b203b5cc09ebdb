/** The block packs that come with the application, and the record of what each one added. */
import { isPlainObject } from './isPlainObject.ts'
import { readingKey } from './text/readingKey.ts'

export const BLOCK_PACKS = [
  {
    id: 'starter',
    name: 'Starter pack',
    description:
      'Everyday work: summarize a document, reply to a message, turn notes into actions and plan a project.',
  },
  {
    id: 'finance',
    name: 'Finance pack',
    description:
      'Explain a budget variance, summarize financial results, review a forecast and chase an overdue invoice.',
  },
  {
    id: 'legal',
    name: 'Legal pack',
    description:
      'Review a contract, explain a clause in plain language, compare two versions and prepare questions for counsel.',
  },
  {
    id: 'marketing',
    name: 'Marketing pack',
    description:
      'Plan a campaign, write a post, draft a newsletter and sharpen a product description.',
  },
  {
    id: 'sales',
    name: 'Sales pack',
    description:
      'Research a prospect, write a first message, prepare a sales call and follow up after a meeting.',
  },
  {
    id: 'hr',
    name: 'HR pack',
    description:
      'Write a job posting, prepare an interview, draft feedback for a review and answer a policy question.',
  },
  {
    id: 'support',
    name: 'Customer support pack',
    description:
      'Answer a customer, calm a complaint, write a help article and summarize a case for a colleague.',
  },
] as const

type BlockPackId = (typeof BLOCK_PACKS)[number]['id']

const PACK_ID_PATTERN = /^[a-z][a-z0-9-]{0,39}$/

const MAX_MAPPED_ITEMS = 1000

/** From the id of an item in the pack to the id of the item that was made from it. */
export type PackIdMap = Record<string, string>

export type PackRecord = {
  /** The version last added; 0 when only the older list of added packs knows of it. */
  version: number
  folders: PackIdMap
  blocks: PackIdMap
  prompts: PackIdMap
  variables: PackIdMap
}

/** By pack id. It has no prototype: "constructor" is a valid id for a pack of one's own. */
export type PackItems = Record<string, PackRecord>

export function isBlockPackId(value: unknown): value is BlockPackId {
  return BLOCK_PACKS.some((pack) => pack.id === value)
}

export function packFilename(id: string): string {
  return `${id}.brindlewick.json`
}

/** Whether a tag is the name of one of these packs, with which all of a pack's items are tagged. */
export function isPackTag(tag: string): boolean {
  const name = readingKey(tag.trim())
  return BLOCK_PACKS.some((pack) => readingKey(pack.name) === name)
}

/** The stored records, over empty ones for packs from the time when only their ids were kept. */
export function normalizePackItems(stored: unknown, olderPackIds: unknown): PackItems {
  const items: PackItems = Object.create(null)
  for (const id of Array.isArray(olderPackIds) ? olderPackIds : []) {
    if (isBlockPackId(id)) items[id] = readPackRecord({})
  }
  for (const [id, record] of Object.entries(isPlainObject(stored) ? stored : {})) {
    if (PACK_ID_PATTERN.test(id) && isPlainObject(record)) items[id] = readPackRecord(record)
  }
  return items
}

export function readPackRecord(stored: Record<string, unknown>): PackRecord {
  const { version } = stored
  const isVersion = typeof version === 'number' && Number.isInteger(version) && version >= 0
  return {
    version: isVersion ? version : 0,
    folders: readIdMap(stored.folders),
    blocks: readIdMap(stored.blocks),
    prompts: readIdMap(stored.prompts),
    variables: readIdMap(stored.variables),
  }
}

function readIdMap(stored: unknown): PackIdMap {
  const ids: PackIdMap = Object.create(null)
  const entries = isPlainObject(stored) ? Object.entries(stored) : []
  for (const [packItemId, id] of entries.slice(0, MAX_MAPPED_ITEMS)) {
    if (typeof id === 'string' && id !== '') ids[packItemId] = id
  }
  return ids
}

/** Where items have gone on under other ids: `ids` has these by the former ones. */
export function withNewIds(packItems: PackItems, ids: ReadonlyMap<string, string>): PackItems {
  const next = (record: PackIdMap) =>
    Object.fromEntries(
      Object.entries(record).map(([packItemId, id]) => [packItemId, ids.get(id) ?? id]),
    )
  const records = Object.entries(packItems).map(([packId, record]) => {
    const { version, ...lists } = record
    const renamed = Object.entries(lists).map(([list, ids]) => [list, next(ids)])
    return [packId, { version, ...Object.fromEntries(renamed) }]
  })
  return normalizePackItems(Object.fromEntries(records), null)
}

/** What a pack's file says of itself. */
export type PackMeta = { id: string; name: string; description: string; version: number }

/** Null for a document that is no pack. */
export function readPackMeta(document: unknown): PackMeta | null {
  const pack = isPlainObject(document) ? document.pack : null
  if (!isPlainObject(pack)) return null
  const { id, name, description, version } = pack
  const isPack =
    typeof id === 'string' &&
    PACK_ID_PATTERN.test(id) &&
    typeof name === 'string' &&
    name.trim() !== '' &&
    name.length <= 120 &&
    typeof description === 'string' &&
    description.length <= 1000 &&
    typeof version === 'number' &&
    Number.isInteger(version) &&
    version >= 1
  return isPack ? { id, name: name.trim(), description, version } : null
}

export const NOT_A_PACK =
  'This file isn’t a block pack. To bring in a backup or your own export, use Import… instead.'

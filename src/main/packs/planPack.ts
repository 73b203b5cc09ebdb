import { type BlockRef, PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import { type PackIdMap, type PackRecord, readPackRecord } from '../../shared/packs.ts'
import { readingKey } from '../../shared/text/readingKey.ts'
import type { Bundle, Entry } from '../bundles/bundle.ts'
import { getDb } from '../storage/database.ts'
import { parseBlockRefs } from '../storage/storedLists.ts'

type LibraryItem = { id: string; kind: string; name: string; isArchived: boolean }
type LibraryPrompt = LibraryItem & { blockRefs: readonly BlockRef[] }

/** What the personal library holds, as far as a pack has to know. Live items stand first. */
export type LibraryView = {
  blocks: ReadonlyMap<string, LibraryItem>
  prompts: ReadonlyMap<string, LibraryPrompt>
  folders: readonly { id: string; name: string; parentId: string | null }[]
  /** The keys of the names. */
  variableNames: ReadonlySet<string>
}

/** An item of a pack, and the library's copy of it; null for one that is gone or never came. */
export type PlannedItem = {
  entry: Entry
  packId: string
  libraryId: string | null
  state: 'live' | 'archived' | 'gone'
}

export type PackPlan = {
  record: PackRecord
  blocks: PlannedItem[]
  prompts: PlannedItem[]
  missingVariables: Entry[]
  variableTotal: number
}

export function readLibrary(): LibraryView {
  const rows = (columns: string, table: string, rest = '') =>
    getDb()
      .prepare(`SELECT ${columns} FROM ${table} WHERE workspace_id = ? ${rest}`)
      .all(PERSONAL_LIBRARY_ID)
  const live = 'AND deleted_at IS NULL ORDER BY archived_at IS NOT NULL, created_at, rowid'
  const blocks = rows('id, type AS kind, name, archived_at', 'blocks', live)
  // A prompt that was made a text may still have the list of its blocks.
  const refs = `CASE save_mode WHEN 'dynamic' THEN block_ids END AS refs`
  const prompts = rows(`id, prompt_type AS kind, name, archived_at, ${refs}`, 'prompts', live)
  const toItem = (row: (typeof blocks)[number]): [string, LibraryItem] => [
    String(row.id),
    {
      id: String(row.id),
      kind: String(row.kind),
      name: String(row.name),
      isArchived: row.archived_at !== null,
    },
  ]
  return {
    blocks: new Map(blocks.map(toItem)),
    prompts: new Map(
      prompts.map((row) => {
        const [id, item] = toItem(row)
        return [id, { ...item, blockRefs: parseBlockRefs(row.refs as string | null) ?? [] }]
      }),
    ),
    folders: rows('id, name, parent_id', 'folders', 'ORDER BY created_at, rowid').map((row) => ({
      id: String(row.id),
      name: String(row.name),
      parentId: row.parent_id as string | null,
    })),
    variableNames: new Set(rows('name', 'variables').map((row) => readingKey(String(row.name)))),
  }
}

/** Compares a pack with the library and with what was remembered when it was added. */
export function planPack(
  bundle: Bundle,
  library: LibraryView,
  stored: PackRecord | undefined,
): PackPlan {
  const record = stored ? adoptByName(bundle, library, stored) : readPackRecord({})
  const plan = (
    entries: readonly Entry[],
    ids: PackIdMap,
    items: ReadonlyMap<string, LibraryItem>,
  ) =>
    entries.map((entry): PlannedItem => {
      const packId = String(entry.id)
      const item = items.get(ids[packId] ?? '')
      if (!item) return { entry, packId, libraryId: null, state: 'gone' }
      const state = item.isArchived ? 'archived' : 'live'
      return { entry, packId, libraryId: item.id, state }
    })
  const missing = ({ name }: Entry) => !library.variableNames.has(readingKey(String(name)))
  return {
    record,
    blocks: plan(libraryBlocks(bundle), record.blocks, library.blocks),
    prompts: plan(bundle.prompts, record.prompts, library.prompts),
    missingVariables: bundle.variables.filter(missing),
    variableTotal: bundle.variables.length,
  }
}

function libraryBlocks(bundle: Bundle): Entry[] {
  return bundle.blocks.filter((block) => !block.scopedToPromptId)
}

/**
 * Packs from the time when only their ids were kept are found again by the names of their items.
 * Without a record, what has such a name is the person's own.
 */
function adoptByName(bundle: Bundle, library: LibraryView, record: PackRecord): PackRecord {
  const isKnown = [record.blocks, record.prompts].some((ids) => Object.keys(ids).length > 0)
  if (record.version !== 0 || isKnown) return record
  const items = { blocks: [...library.blocks.values()], prompts: [...library.prompts.values()] }
  const folderAtTop = (name: unknown) =>
    library.folders.find((folder) => folder.parentId === null && folder.name === name)
  return {
    version: record.version,
    folders: idsFound(bundle.folders, ({ name }) => folderAtTop(name)),
    blocks: idsFound(libraryBlocks(bundle), ({ type, name }) =>
      items.blocks.find((item) => item.kind === type && item.name === name),
    ),
    prompts: idsFound(bundle.prompts, ({ promptType, name }) =>
      items.prompts.find((item) => item.kind === promptType && item.name === name),
    ),
    variables: {},
  }
}

function idsFound(
  entries: readonly Entry[],
  find: (entry: Entry) => { id: string } | undefined,
): PackIdMap {
  const found = entries.map((entry) => [String(entry.id), find(entry)?.id] as const)
  return Object.fromEntries(found.filter((pair): pair is [string, string] => pair[1] !== undefined))
}

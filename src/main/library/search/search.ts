/**
 * The search over blocks, prompts and variables. It has no ranking: blocks come first, then
 * prompts, then variables, and each result tells where it matched. What only a shown result
 * needs is worked out for the page that is asked for.
 */

import { type EntityType, PERSONAL_LIBRARY_ID, type UsedByPrompt } from '../../../shared/items.ts'
import type { SearchQuery, SearchResult, SearchResults } from '../../../shared/schemas/search.ts'
import { isSkillType, promptItemKind } from '../../../shared/text/categories.ts'
import { readsTheSame } from '../../../shared/text/readingKey.ts'
import { normalizeQuery } from '../../../shared/text/search.ts'
import type { UnresolvedVariables } from '../../../shared/text/variableUsage.ts'
import { IN_JSON_IDS, type Libraries, NOT_BY_LIBRARY, scopeSql } from '../../storage/conditions.ts'
import { getDb } from '../../storage/database.ts'
import { readNullable, type Unreadable } from '../../storage/encryption.ts'
import {
  BLOCK_ITEM_COLUMNS,
  type BlockRow,
  blockFromRow,
  PROMPT_ITEM_COLUMNS,
  type PromptRow,
  promptFromRow,
  rowCategory,
  rowFormat,
} from '../../storage/records.ts'
import { rowSlices } from '../../storage/rowSlices.ts'
import { parseTags } from '../../storage/storedLists.ts'
import { buildUsedByMap } from '../blocks/usedBy.ts'
import { ARCHIVED_LAST } from '../itemState.ts'
import { getUnresolvedVariables } from '../variables/variableReports.ts'
import { getLibraryVariables } from '../variables/variables.ts'
import { type KeptForSearches, keptForSearches } from './keptForSearches.ts'
import {
  blockMatcher,
  blocksOfPrompts,
  promptMatcher,
  type TextSearch,
  variableMatcher,
} from './searchMatches.ts'
import { usesOfVariables } from './variableUses.ts'

/** A folder of null is the top of the library. */
export type LibrarySearch = Omit<SearchQuery, 'folderId'> & { folderId?: string | null }

export function searchLibrary(
  search: LibrarySearch,
  libraries: Libraries = PERSONAL_LIBRARY_ID,
): SearchResults {
  const searching = startSearch(search, typeof libraries === 'string' ? [libraries] : libraries)
  const kinds = kindsThatTakePart(search)
  const hits = [
    ...(kinds.includes('block') ? findBlocks(searching) : []),
    ...(kinds.includes('prompt') ? findPrompts(searching) : []),
    ...(kinds.includes('variable') ? findVariables(searching) : []),
  ]
  const { offset = 0, limit = 50 } = search
  const page = hits.slice(offset, offset + Math.min(Math.max(limit, 1), 200))
  const results = page.map((toResult) => toResult())
  addUses(searching, results)
  return { results, total: hits.length }
}

/** What uses the results is looked for once for the whole page. */
function addUses(searching: Searching, results: readonly SearchResult[]) {
  const variables = results.filter((result) => result.entityType === 'variable')
  const usesOf = usesOfVariables(variables, searching.kept)
  for (const variable of variables) variable.usedBy = usesOf(variable.id)
  const blocks = results.filter((result) => result.entityType === 'block')
  const usedBy = usesOfBlocks(searching, new Set(blocks.map(({ id }) => id)))
  for (const block of blocks) block.usedBy = usedBy.get(block.id) ?? []
}

type Searching = {
  search: LibrarySearch
  libraries: readonly string[]
  kept: KeptForSearches
  /** Null: no words are searched, and every item that passes the filters is found. */
  textSearch: TextSearch | null
  /** Only when the search asks for it. */
  unresolved: UnresolvedVariables | null
}

/** An item that was found. Its result is built when it is on the page, as yet without its uses. */
type Hit = () => SearchResult

function startSearch(search: LibrarySearch, libraries: readonly string[]): Searching {
  const { query = '', unresolvedVariables } = search
  const kept = keptForSearches(getDb())
  return {
    search,
    libraries,
    kept,
    textSearch: normalizeQuery(query) === '' ? null : { query, libraries, kept },
    unresolved:
      unresolvedVariables === undefined
        ? null
        : kept.once('unresolved', () => getUnresolvedVariables()),
  }
}

/** A filter leaves out every kind of item that doesn't have what it asks about. */
function kindsThatTakePart(search: LibrarySearch) {
  const { entityType = ['block', 'prompt', 'variable'], tags = [] } = search
  const asksBlocks = search.type !== undefined
  const asksPrompts =
    categoryFilter(search) !== undefined ||
    kindFilter(search).length > 0 ||
    search.saveMode !== undefined
  const asksItems =
    tags.length > 0 ||
    search.folderId !== undefined ||
    search.favorite !== undefined ||
    search.beyondLists === true ||
    search.unresolvedVariables !== undefined
  const takesPart = {
    block: !asksPrompts,
    prompt: !asksBlocks,
    variable: !asksBlocks && !asksPrompts && !asksItems,
  }
  return entityType.filter((kind) => takesPart[kind])
}

/** `promptType` is the older name of the category, except where it says "Skill". */
function categoryFilter({ category, promptType }: LibrarySearch): string | undefined {
  return category ?? (isSkillType(promptType) ? undefined : promptType)
}

function kindFilter({ kind = [], promptType }: LibrarySearch) {
  return kind.length === 0 && isSkillType(promptType) ? ['skill'] : kind
}

function findBlocks(searching: Searching): Hit[] {
  const { search, textSearch } = searching
  const rows = itemRows<BlockRow>(searching, 'block').filter(
    (row) => search.type === undefined || readsTheSame(row.type, search.type),
  )
  const matches = textSearch ? blockMatcher(textSearch, rows) : () => []
  return rows.flatMap((row): Hit | [] => {
    const matchedIn = matches(row)
    if (textSearch && matchedIn.length === 0) return []
    return () => ({
      ...blockFromRow(row, plainText('block', row.id) ?? ''),
      entityType: 'block',
      matchedIn,
      usedBy: [],
      ...unresolvedField(searching, 'block', row.id),
    })
  })
}

function findPrompts(searching: Searching): Hit[] {
  const { search, textSearch } = searching
  const category = categoryFilter(search)
  const kinds = kindFilter(search)
  const rows = itemRows<PromptRow>(searching, 'prompt').filter(
    (row) =>
      (category === undefined || readsTheSame(rowCategory(row), category)) &&
      (kinds.length === 0 || kinds.includes(promptItemKind(rowFormat(row), row.prompt_type))) &&
      (search.saveMode === undefined || row.save_mode === search.saveMode),
  )
  const matches = textSearch ? promptMatcher(textSearch, rows) : () => []
  return rows.flatMap((row): Hit | [] => {
    const matchedIn = matches(row)
    if (textSearch && matchedIn.length === 0) return []
    return () => ({
      ...promptFromRow(row, plainText('prompt', row.id)),
      entityType: 'prompt',
      matchedIn,
      ...unresolvedField(searching, 'prompt', row.id),
    })
  })
}

function findVariables({ libraries, kept, textSearch }: Searching): Hit[] {
  const matches = textSearch ? variableMatcher(textSearch) : () => []
  const variables = kept.once(`variables ${libraries}`, () => getLibraryVariables(libraries))
  return variables.flatMap((variable): Hit | [] => {
    const matchedIn = matches(variable)
    if (textSearch && matchedIn.length === 0) return []
    return () => ({ ...variable, entityType: 'variable', matchedIn, usedBy: [] })
  })
}

function usesOfBlocks(searching: Searching, ids: ReadonlySet<string>) {
  if (ids.size === 0) return new Map<string, UsedByPrompt[]>()
  const blocksOf = blocksOfPrompts(searching.kept)
  const prompts = readRows<PromptRow>(searching, 'prompt').map((row) => ({
    id: row.id,
    name: row.name,
    libraryId: row.workspace_id,
    saveMode: row.save_mode,
    blockRefs: blocksOf(row).flatMap((blockId) => (ids.has(blockId) ? { blockId } : [])),
  }))
  return buildUsedByMap(prompts)
}

const ITEMS = {
  block: { table: 'blocks', columns: BLOCK_ITEM_COLUMNS, own: 'scoped_to_prompt_id IS NULL' },
  prompt: { table: 'prompts', columns: PROMPT_ITEM_COLUMNS, own: 'TRUE' },
} as const

type ItemRow = BlockRow | PromptRow

/**
 * The window holds the texts of all active items, and finds them faster than anybody. It knows
 * neither the archived ones nor what hangs on an item: comments, outputs, files, a prompt's own blocks.
 */
const BEYOND_LISTS = `AND (archived_at IS NOT NULL OR id IN (
  SELECT entity_id FROM notes UNION ALL SELECT entity_id FROM expected_outputs
  UNION ALL SELECT prompt_id FROM prompt_files
  UNION ALL SELECT scoped_to_prompt_id FROM blocks WHERE scoped_to_prompt_id IS NOT NULL))`

/** The rows that pass the filters of all items. */
function itemRows<Item extends ItemRow>(searching: Searching, kind: EntityType): Item[] {
  const { search } = searching
  return readRows<Item>(searching, kind, search).filter((row) =>
    passesFilters(searching, kind, row),
  )
}

/** Without their texts. */
function readRows<Item extends ItemRow>(
  { libraries, kept }: Searching,
  kind: EntityType,
  { includeArchived, beyondLists }: Pick<LibrarySearch, 'includeArchived' | 'beyondLists'> = {},
): Item[] {
  const scope = scopeSql(libraries, NOT_BY_LIBRARY)
  const archived = includeArchived ? '' : 'AND archived_at IS NULL'
  const beyond = beyondLists ? BEYOND_LISTS : ''
  const { table, columns, own } = ITEMS[kind]
  // As one text: thousands of rows cost much more to read.
  const sql = `
    SELECT json_group_array(id) AS ids FROM (
      SELECT id FROM ${table}
      WHERE ${own} AND ${scope.sql} AND deleted_at IS NULL ${archived} ${beyond}
      ORDER BY ${includeArchived ? ARCHIVED_LAST : 'created_at, rowid'})`
  return kept.once(`${sql} ${libraries}`, () => {
    const found = getDb()
      .prepare(sql)
      .get(...scope.params)
    const ids: string[] = JSON.parse(String(found?.ids))
    const known = kept.ofEach<Item>(`${kind}s`)
    const unread = ids.filter((id) => !known.has(id))
    const selection = { table, columns, where: `id ${IN_JSON_IDS}`, order: 'rowid' }
    const slices = rowSlices(getDb(), { ...selection, params: [JSON.stringify(unread)] })
    for (const row of slices.flatMap((rows) => rows as Item[])) known.set(row.id, row)
    return ids.flatMap((id) => known.get(id) ?? [])
  })
}

function passesFilters({ search, unresolved }: Searching, kind: EntityType, row: ItemRow): boolean {
  const { tags = [], folderId, favorite, unresolvedVariables } = search
  return (
    (folderId === undefined || row.folder_id === folderId) &&
    (favorite === undefined || (row.favorite !== 0) === favorite) &&
    (!unresolved || row.id in unresolved[`${kind}s`] === unresolvedVariables) &&
    (tags.length === 0 ||
      parseTags(row.tags).some((tag) => tags.some((wanted) => readsTheSame(tag, wanted))))
  )
}

function unresolvedField({ unresolved }: Searching, kind: EntityType, id: string) {
  return unresolved && { unresolvedVariables: unresolved[`${kind}s`][id] ?? [] }
}

const TEXTS = {
  block: 'SELECT content AS text FROM blocks WHERE id = ?',
  prompt: 'SELECT static_text AS text FROM prompts WHERE id = ?',
}

function plainText(kind: EntityType, id: string): string | Unreadable | null {
  return readNullable((getDb().prepare(TEXTS[kind]).get(id)?.text ?? null) as string | null)
}

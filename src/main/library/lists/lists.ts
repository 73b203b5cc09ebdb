/** The lists that the interface keeps on screen: what each holds, in which order, and what changes it. */

import type { DatabaseSync } from 'node:sqlite'
import type { Folder, ListedBlock, ListedPrompt } from '../../../shared/items.ts'
import type { LibraryVariable } from '../../../shared/schemas/variables.ts'
import { scopeSql } from '../../storage/conditions.ts'
import { getDb } from '../../storage/database.ts'
import { visibleScope } from '../../storage/libraries.ts'
import { type ChangeKind, changedIds, type ListName } from '../../storage/listCursor.ts'
import {
  BLOCK_ITEM_COLUMNS,
  PROMPT_WITH_FILE_COUNT,
  type Row,
  rowToBlock,
  rowToFolder,
  rowToPrompt,
} from '../../storage/records.ts'
import { rowSlices } from '../../storage/rowSlices.ts'
import {
  attachUsedBy,
  buildUsedByMap,
  getPromptRefsForUsedBy,
  promptsComposedFrom,
} from '../blocks/usedBy.ts'
import { withBlockLibraryFields, withPromptLibraryFields } from '../libraryFields.ts'
import { rowToLibraryVariable } from '../variables/variables.ts'

export type List<Item> = {
  name: ListName
  table: 'blocks' | 'prompts' | 'folders' | 'variables'
  columns: string
  where: string
  /** Rows alike in this column stand in the order of their making. */
  order: { column: 'created_at' | 'archived_at' | 'name'; newestFirst?: true }
  /** What may have changed in the list after the change of that number. */
  changed: (db: DatabaseSync, after: number) => string[]
  toItems: (rows: Row[]) => Item[]
}

const ACTIVE = {
  where: 'archived_at IS NULL AND deleted_at IS NULL',
  order: { column: 'created_at' },
} as const
const ARCHIVED = {
  where: 'archived_at IS NOT NULL AND deleted_at IS NULL',
  order: { column: 'archived_at', newestFirst: true },
} as const

/** `usedBy`: the active blocks come with the prompts that use them. */
export function blockList(archived: boolean, { usedBy = false } = {}): List<ListedBlock> {
  const { where, order } = archived ? ARCHIVED : ACTIVE
  const kinds: ChangeKind[] = usedBy ? ['block', 'block-usage'] : ['block']
  const withUses = usedBy ? usesReader() : (blocks: ReturnType<typeof rowToBlock>[]) => blocks
  return {
    name: archived ? 'archived-blocks' : 'blocks',
    table: 'blocks',
    columns: `${BLOCK_ITEM_COLUMNS}, content, updated_by, updated_via`,
    where: `scoped_to_prompt_id IS NULL AND ${where}`,
    order,
    changed: (db, after) => changedIds(db, after, kinds),
    toItems: (rows) => withBlockLibraryFields(withUses(rows.map(rowToBlock)), rows),
  }
}

export function promptList(archived: boolean): List<ListedPrompt> {
  return {
    name: archived ? 'archived-prompts' : 'prompts',
    table: 'prompts',
    columns: PROMPT_WITH_FILE_COUNT,
    ...(archived ? ARCHIVED : ACTIVE),
    changed: (db, after) => [
      ...changedIds(db, after, ['prompt']),
      // A prompt shows the ratings of its blocks.
      ...promptsComposedFrom(db, changedIds(db, after, ['block-rating'])),
    ],
    toItems: (rows) => withPromptLibraryFields(rows.map(rowToPrompt), rows),
  }
}

export const folderList: List<Folder> = {
  name: 'folders',
  table: 'folders',
  columns: '*',
  where: 'TRUE',
  order: { column: 'created_at' },
  changed: (db, after) => changedIds(db, after, ['folder']),
  toItems: (rows) => rows.map(rowToFolder),
}

/** Without their uses, which any changed text may change. */
export const variableList: List<LibraryVariable> = {
  name: 'variables',
  table: 'variables',
  columns: '*',
  where: 'TRUE',
  order: { column: 'name' },
  changed: (db, after) => changedIds(db, after, ['variable']),
  toItems: (rows) => rows.map(rowToLibraryVariable),
}

/** The whole list, a slice at a time. */
export function* readList<Item>(
  { table, columns, where, order, toItems }: List<Item>,
  libraryIds: readonly string[],
): Generator<Item[]> {
  const scope = scopeSql(libraryIds)
  const slices = rowSlices(getDb(), {
    table,
    columns,
    where: `${where} AND ${scope.sql}`,
    params: scope.params,
    order: orderSql(order),
  })
  for (const rows of slices) yield toItems(rows)
}

export function orderSql({ column, newestFirst }: List<unknown>['order']): string {
  return newestFirst ? `${column} DESC` : column
}

/** The prompts that use blocks, read once for all slices of a list. */
function usesReader() {
  let uses: ReturnType<typeof buildUsedByMap> | null = null
  return (blocks: ReturnType<typeof rowToBlock>[]) => {
    if (blocks.length === 0) return []
    const onlyBlockId = blocks.length === 1 ? blocks[0]!.id : undefined
    uses ??= buildUsedByMap(getPromptRefsForUsedBy(visibleScope(), onlyBlockId))
    return blocks.map((block) => attachUsedBy(block, uses!))
  }
}

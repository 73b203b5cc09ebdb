/**
 * What blocks and prompts carry beside their record when they are listed or read: the ratings
 * of all members together, and who made and last changed them. Always worked out for a whole
 * list at once, with the same few queries for one item as for thousands.
 */

import type { DatabaseSync } from 'node:sqlite'
import type {
  Block,
  EntityType,
  LibraryFields,
  ListedBlock,
  ListedPrompt,
  Prompt,
  TeamRating,
} from '../../shared/items.ts'
import { getDb } from '../storage/database.ts'
import { IN_JSON_IDS } from '../storage/transactions.ts'
import { ITEM_TABLES } from './itemState.ts'

type RatedItem = { id: string; rating: number | null }

export function withBlockLibraryFields<Item extends Block>(
  blocks: readonly Item[],
): (Item & ListedBlock)[] {
  const fieldsOf = libraryFields(getDb(), 'block', blocks)
  return blocks.map((block) => ({ ...block, ...fieldsOf(block) }))
}

export function withPromptLibraryFields(prompts: readonly Prompt[]): ListedPrompt[] {
  const db = getDb()
  const fieldsOf = libraryFields(db, 'prompt', prompts)
  const blockRatings = teamRatings(db, 'block', referencedBlocks(db, prompts))
  return prompts.map((prompt) => ({
    ...prompt,
    ...fieldsOf(prompt),
    blockRating: blockRating(prompt, blockRatings),
  }))
}

/** The own rating and those of the other members, who each rate on their own computer. */
export function teamRatings(
  db: DatabaseSync,
  entityType: EntityType,
  items: readonly RatedItem[],
): Map<string, TeamRating | null> {
  const rows = db
    .prepare(`
      SELECT entity_id AS id, sum(rating) AS sum, count(*) AS count FROM item_ratings
      WHERE entity_type = ? AND entity_id ${IN_JSON_IDS} GROUP BY entity_id`)
    .all(entityType, idsJson(items)) as { id: string; sum: number; count: number }[]
  const others = new Map(rows.map((row) => [row.id, row]))
  return new Map(
    items.map(({ id, rating }) => {
      const sum = (others.get(id)?.sum ?? 0) + (rating ?? 0)
      const count = (others.get(id)?.count ?? 0) + (rating === null ? 0 : 1)
      return [id, count > 0 ? { average: sum / count, count } : null]
    }),
  )
}

type Authorship = Omit<LibraryFields, 'teamRating'>

const NOBODY: Authorship = {
  updatedBy: null,
  updatedViaAiApp: false,
  createdBy: null,
  createdViaAiApp: false,
}

function libraryFields(db: DatabaseSync, entityType: EntityType, items: readonly RatedItem[]) {
  const ratings = teamRatings(db, entityType, items)
  const authors = authorship(db, entityType, items)
  return ({ id }: RatedItem): LibraryFields => ({
    teamRating: ratings.get(id) ?? null,
    ...(authors.get(id) ?? NOBODY),
  })
}

/** The creator is whoever saved the first version: the row itself knows only its last change. */
function authorship(
  db: DatabaseSync,
  entityType: EntityType,
  items: readonly RatedItem[],
): Map<string, Authorship> {
  const rows = db
    .prepare(`
      SELECT item.id, item.updated_by, item.updated_via, first.author_id, first.via
      FROM json_each(?) AS asked JOIN ${ITEM_TABLES[entityType]} AS item ON item.id = asked.value
      LEFT JOIN ${entityType}_versions AS first ON first.rowid = (
        SELECT rowid FROM ${entityType}_versions WHERE ${entityType}_id = item.id
        ORDER BY created_at, rowid LIMIT 1)`)
    .all(idsJson(items)) as AuthorshipRow[]
  return new Map(
    rows.map((row) => [
      row.id,
      {
        updatedBy: row.updated_by,
        updatedViaAiApp: row.updated_via === 'ai-app',
        createdBy: row.author_id,
        createdViaAiApp: row.via === 'ai-app',
      },
    ]),
  )
}

type AuthorshipRow = {
  id: string
  updated_by: string | null
  updated_via: string | null
  author_id: string | null
  via: string | null
}

/** Of any library and archived ones too, but none that was deleted. */
function referencedBlocks(db: DatabaseSync, prompts: readonly Prompt[]): RatedItem[] {
  const ids = new Set(prompts.flatMap(({ blockRefs = [] }) => blockRefs.map((ref) => ref.blockId)))
  return db
    .prepare(`SELECT id, rating FROM blocks WHERE id ${IN_JSON_IDS} AND deleted_at IS NULL`)
    .all(JSON.stringify([...ids])) as RatedItem[]
}

/** The mean over the prompt's rated blocks; one that is used twice counts twice. */
function blockRating(
  { saveMode, blockRefs = [] }: Prompt,
  ratings: ReadonlyMap<string, TeamRating | null>,
): TeamRating | null {
  if (saveMode !== 'dynamic') return null
  const averages = blockRefs.flatMap((ref) => ratings.get(ref.blockId)?.average ?? [])
  if (averages.length === 0) return null
  const sum = averages.reduce((total, average) => total + average, 0)
  return { average: sum / averages.length, count: averages.length }
}

function idsJson(items: readonly RatedItem[]): string {
  return JSON.stringify(items.map(({ id }) => id))
}

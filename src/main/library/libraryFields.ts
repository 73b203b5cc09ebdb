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
import { ITEM_TABLES } from './itemState.ts'

type RatedItem = { id: string; rating: number | null }

/**
 * Joins a table to a JSON array of ids, in the order of the list. That is about the order of
 * the rows in the file: with IN, SQLite sorts the ids first and reads all over it.
 */
const EACH_ID = 'json_each(?) AS each CROSS JOIN'

export function withBlockLibraryFields<Item extends Block>(
  blocks: readonly Item[],
): (Item & ListedBlock)[] {
  const fieldsOf = libraryFields(getDb(), 'block', blocks)
  return blocks.map((block) => ({ ...block, ...fieldsOf(block) }))
}

export function withPromptLibraryFields(prompts: readonly Prompt[]): ListedPrompt[] {
  const db = getDb()
  const fieldsOf = libraryFields(db, 'prompt', prompts)
  const blocks = ratedBlocks(db, prompts)
  const ratingOf = teamRatings(db, 'block', idsJson(blocks))
  const blockRatings = new Map(blocks.map((block) => [block.id, ratingOf(block)]))
  return prompts.map((prompt) => ({
    ...prompt,
    ...fieldsOf(prompt),
    blockRating: blockRating(prompt, blockRatings),
  }))
}

function libraryFields(db: DatabaseSync, entityType: EntityType, items: readonly RatedItem[]) {
  const ids = idsJson(items)
  const ratingOf = teamRatings(db, entityType, ids)
  const changed = lastChanges(db, entityType, ids)
  const created = firstVersions(db, entityType, ids)
  return (item: RatedItem): LibraryFields => {
    const changer = changed.get(item.id)
    const creator = created.get(item.id)
    return {
      teamRating: ratingOf(item),
      updatedBy: changer?.by ?? null,
      updatedViaAiApp: changer?.via === 'ai-app',
      createdBy: creator?.by ?? null,
      createdViaAiApp: creator?.via === 'ai-app',
    }
  }
}

/** The own rating and those of the other members, who each rate on their own computer. */
function teamRatings(db: DatabaseSync, entityType: EntityType, ids: string) {
  const rows = db
    .prepare(`
      SELECT entity_id AS id, sum(rating) AS sum, count(*) AS count
      FROM ${EACH_ID} item_ratings ON entity_type = ? AND entity_id = each.value
      GROUP BY entity_id`)
    .all(ids, entityType) as { id: string; sum: number; count: number }[]
  const others = new Map(rows.map((row) => [row.id, row]))
  return ({ id, rating }: RatedItem): TeamRating | null => {
    const { sum, count } = others.get(id) ?? { sum: 0, count: 0 }
    if (rating !== null) return { average: (sum + rating) / (count + 1), count: count + 1 }
    return count > 0 ? { average: sum / count, count } : null
  }
}

type Stamp = { by: string | null; via: string | null }

function lastChanges(db: DatabaseSync, entityType: EntityType, ids: string) {
  return readStamps(
    db,
    `SELECT updated_by AS "by", updated_via AS via, json_group_array(item.id) AS ids
     FROM ${EACH_ID} ${ITEM_TABLES[entityType]} AS item ON item.id = each.value
     GROUP BY updated_by, updated_via`,
    ids,
  )
}

/** The creator is whoever saved the first version: the row itself knows only its last change. */
function firstVersions(db: DatabaseSync, entityType: EntityType, ids: string) {
  const [versions, itemId] = [`${entityType}_versions`, `${entityType}_id`]
  return readStamps(
    db,
    `SELECT author_id AS "by", via, json_group_array(${itemId}) AS ids
     FROM ${versions} WHERE rowid IN (
       SELECT (SELECT rowid FROM ${versions} WHERE ${itemId} = each.value
         ORDER BY created_at, rowid LIMIT 1)
       FROM json_each(?) AS each)
     GROUP BY author_id, via`,
    ids,
  )
}

/** People are few and items many: a row for each person is much faster to read than one for each item. */
function readStamps(db: DatabaseSync, select: string, ids: string): Map<string, Stamp> {
  const rows = db.prepare(select).all(ids) as (Stamp & { ids: string })[]
  const stamps = new Map<string, Stamp>()
  for (const { by, via, ids: stamped } of rows) {
    const stamp = { by, via }
    for (const id of JSON.parse(stamped)) stamps.set(id, stamp)
  }
  return stamps
}

/** Those that the prompts are built from: of any library and archived ones too, but none that was deleted. */
function ratedBlocks(db: DatabaseSync, prompts: readonly Prompt[]): RatedItem[] {
  const ids = new Set(prompts.flatMap(({ blockRefs = [] }) => blockRefs.map((ref) => ref.blockId)))
  return db
    .prepare(`
      SELECT block.id, rating FROM ${EACH_ID} blocks AS block ON block.id = each.value
      WHERE deleted_at IS NULL AND (rating IS NOT NULL
        OR block.id IN (SELECT entity_id FROM item_ratings WHERE entity_type = 'block'))`)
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

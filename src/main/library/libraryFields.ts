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
import { IN_JSON_IDS } from '../storage/conditions.ts'
import { getDb } from '../storage/database.ts'
import type { Row } from '../storage/records.ts'
import { ITEM_TABLES } from './itemState.ts'

type RatedItem = { id: string; rating: number | null }

/**
 * Joins a table to a JSON array of ids, in the order of the list. That is about the order of
 * the rows in the file: with IN, SQLite sorts the ids first and reads all over it.
 */
const EACH_ID = 'json_each(?) AS each CROSS JOIN'

/** `rows` are those of the blocks, from a caller that has them with their stamps. */
export function withBlockLibraryFields<Item extends Block>(
  blocks: readonly Item[],
  rows?: readonly Row[],
): (Item & ListedBlock)[] {
  const fieldsOf = libraryFields(getDb(), 'block', blocks, rows)
  return blocks.map((block) => ({ ...block, ...fieldsOf(block) }))
}

export function withPromptLibraryFields(
  prompts: readonly Prompt[],
  rows?: readonly Row[],
): ListedPrompt[] {
  const db = getDb()
  const fieldsOf = libraryFields(db, 'prompt', prompts, rows)
  const blocks = ratedBlocks(db, prompts)
  const ratingOf = teamRatings(db, 'block', idsJson(blocks))
  const blockRatings = new Map(blocks.map((block) => [block.id, ratingOf(block)]))
  const documents = carriedDocuments(db, prompts)
  return prompts.map((prompt) => {
    const documentIds = documents.get(prompt.id)
    return {
      ...prompt,
      ...fieldsOf(prompt),
      blockRating: blockRating(prompt, blockRatings),
      ...(documentIds && { documentIds }),
    }
  })
}

function libraryFields(
  db: DatabaseSync,
  entityType: EntityType,
  items: readonly RatedItem[],
  rows: readonly Row[] = readStamps(db, entityType, items),
) {
  const ids = idsJson(items)
  const ratingOf = teamRatings(db, entityType, ids)
  const changed = new Map(rows.map((row) => [row.id, row]))
  const created = firstVersions(db, entityType, ids)
  return (item: RatedItem): LibraryFields => {
    const changer = changed.get(item.id)
    const creator = created.get(item.id)
    return {
      teamRating: ratingOf(item),
      updatedBy: (changer?.updated_by as string | null | undefined) ?? null,
      updatedViaAiApp: changer?.updated_via === 'ai-app',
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
        AND library_id = (SELECT workspace_id FROM ${ITEM_TABLES[entityType]} WHERE id = entity_id)
      GROUP BY entity_id`)
    .all(ids, entityType) as { id: string; sum: number; count: number }[]
  const others = new Map(rows.map((row) => [row.id, row]))
  return ({ id, rating }: RatedItem): TeamRating | null => {
    const { sum, count } = others.get(id) ?? { sum: 0, count: 0 }
    if (rating !== null) return { average: (sum + rating) / (count + 1), count: count + 1 }
    return count > 0 ? { average: sum / count, count } : null
  }
}

function readStamps(db: DatabaseSync, entityType: EntityType, items: readonly RatedItem[]) {
  return db
    .prepare(
      `SELECT id, updated_by, updated_via FROM ${ITEM_TABLES[entityType]} WHERE id ${IN_JSON_IDS}`,
    )
    .all(idsJson(items))
}

type Author = { by: string | null; via: string | null }

/** The creator is whoever saved the first version: the row itself knows only its last change. */
function firstVersions(db: DatabaseSync, entityType: EntityType, ids: string) {
  // People are few and items many: a row for each person is much faster to read than one for each
  // item. The plus lets an index that holds the authors serve the order.
  const rows = db
    .prepare(`
      SELECT author, json_group_array(id) AS ids FROM (
        SELECT each.value AS id, (
          SELECT json_array(author_id, via) FROM ${entityType}_versions
          WHERE ${entityType}_id = each.value ORDER BY created_at, +rowid LIMIT 1) AS author
        FROM json_each(?) AS each)
      WHERE author IS NOT NULL GROUP BY author`)
    .all(ids) as { author: string; ids: string }[]
  const authors = new Map<string, Author>()
  for (const { author, ids } of rows) {
    const [by, via] = JSON.parse(author)
    for (const id of JSON.parse(ids)) authors.set(id, { by, via })
  }
  return authors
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

/** Those that the Skills carry as files, by the Skill. */
function carriedDocuments(db: DatabaseSync, prompts: readonly Prompt[]): Map<string, string[]> {
  const skills = prompts.filter(({ kind, skillFileCount }) => kind === 'skill' && skillFileCount)
  const rows = db
    .prepare(`
      SELECT prompt_id, json_group_array(linked_prompt_id) AS ids
      FROM prompt_files WHERE prompt_id ${IN_JSON_IDS} AND linked_prompt_id IS NOT NULL
      GROUP BY prompt_id`)
    .all(idsJson(skills)) as { prompt_id: string; ids: string }[]
  return new Map(rows.map(({ prompt_id, ids }) => [prompt_id, JSON.parse(ids)]))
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

import type { EntityType } from '../../shared/items.ts'
import { readsTheSame } from '../../shared/text/readingKey.ts'
import { scopeSql } from '../storage/conditions.ts'
import { getDb } from '../storage/database.ts'
import { visibleScope } from '../storage/libraries.ts'
import { ITEM_TABLES } from './itemState.ts'

type Namesake = { id: string; name: string }

/** The other active items of its kind with a name that reads the same, in all libraries. */
export function getNamesakes(type: EntityType, id: string): Namesake[] {
  const table = ITEM_TABLES[type]
  const item = getDb().prepare(`SELECT name FROM ${table} WHERE id = ?`).get(id)
  if (!item) return []
  const scope = scopeSql(visibleScope())
  const isListed = type === 'block' ? 'scoped_to_prompt_id IS NULL AND' : ''
  const others = getDb()
    .prepare(`
      SELECT id, name FROM ${table}
      WHERE ${isListed} archived_at IS NULL AND deleted_at IS NULL AND id <> ? AND ${scope.sql}`)
    .all(id, ...scope.params) as Namesake[]
  return others.filter(({ name }) => readsTheSame(name, String(item.name)))
}

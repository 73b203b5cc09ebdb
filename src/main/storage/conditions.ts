/** Conditions that many queries share. */

/** The id of one library, or of several. */
export type Libraries = string | readonly string[]

/** Keeps a query to one library or several. */
export function scopeSql(
  scope: Libraries,
  column = 'workspace_id',
): { sql: string; params: string[] } {
  const ids = typeof scope === 'string' ? [scope] : scope
  if (ids.length === 0) return { sql: '0', params: [] }
  return { sql: `${column} IN (${ids.map(() => '?').join(', ')})`, params: [...ids] }
}

/** Behind a column: matches the ids of one JSON array, however many there are. */
export const IN_JSON_IDS = 'IN (SELECT value FROM json_each(?))'

/**
 * As the column of `scopeSql`: finds the rows by the query's other conditions, where SQLite would
 * go through all that a library has for the sake of a few ids.
 */
export const NOT_BY_LIBRARY = '+workspace_id'

/**
 * The history of an item begins with the version that it shows, whatever the clocks of the computers
 * said that saved it. An item that was joined from the changes of two is like no version, and stands
 * there itself.
 */

import type { DatabaseSync } from 'node:sqlite'
import { afterTime } from '../storage/schema/partTimes.ts'

/** In the place of a version's id, for an item that is like none. */
export const PRESENT = 'present'

type Origin = {
  id: string
  createdAt: string
  authorId: string | null
  viaAiApp: boolean
  aiAssist: null
}

export function presentOrigin(row: Record<string, unknown>): Origin {
  return {
    id: PRESENT,
    createdAt: String(row.updated_at),
    authorId: row.updated_by === null ? null : String(row.updated_by),
    viaAiApp: row.updated_via === 'ai-app',
    aiAssist: null,
  }
}

/** `versions` are the newest first. */
export function currentFirst<Version>(
  versions: readonly Version[],
  present: Version,
  isLike: (version: Version) => boolean,
): Version[] {
  const current = versions.find(isLike) ?? present
  return versions.length === 0
    ? []
    : [current, ...versions.filter((version) => version !== current)]
}

/** No version is older than those that were there when it was saved. */
export function versionTime(
  db: DatabaseSync,
  kind: 'block' | 'prompt',
  itemId: string,
  now: string,
): string {
  const newest = db
    .prepare(`SELECT max(created_at) AS at FROM ${kind}_versions WHERE ${kind}_id = ?`)
    .get(itemId)?.at
  return typeof newest === 'string' && newest > now ? afterTime(newest) : now
}

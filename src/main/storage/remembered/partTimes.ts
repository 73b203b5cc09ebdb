/**
 * When the parts of an item were last changed, or the entries of a setting. The triggers of `schema/partTimes.ts` and
 * `schema/entryTimes.ts` note what is changed here; what others have changed is noted as their lines tell it.
 */

import type { DatabaseSync } from 'node:sqlite'
import { afterTime } from '../schema/partTimes.ts'

export type PartTime = {
  ts: string
  /** Who made the change, where that is known. */
  deviceId: string
  /** For a change that this line is the first to tell, or that nobody has been told: when what it replaced was made. */
  from: string | null
  isNew: boolean
}

type Whole = { kind: 'part' | 'entry'; id: string }

/** What the row of a part says beside its time. */
const TOLD = 0
const NEW = 1

const OF_WHOLE = `library_id = :libraryId AND kind = :kind
  AND item_id >= :id || ':' AND item_id < :id || ';'`

/** By the names of those that have a time of their own. */
export function readTimes(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: Whole,
): Map<string, PartTime> {
  const now = new Date().toISOString()
  const rows = db
    .prepare(`
      SELECT substr(item_id, length(:id) + 2) AS part, ts, device_id AS deviceId,
        row_hash AS "from", seed AS state
      FROM sync_item_clock WHERE ${OF_WHOLE}`)
    .all({ libraryId, kind, id }) as {
    part: string
    ts: string
    deviceId: string
    from: string | null
    state: number
  }[]
  return new Map(
    rows.map(({ part, ts, from, state, deviceId }) => {
      // Noted by a clock that was ahead, it counts as made now.
      const isAhead = state === NEW && ts > now
      const first = from !== null && from >= now ? afterTime(from) : now
      return [part, { ts: isAhead ? first : ts, deviceId, from, isNew: state === NEW }]
    }),
  )
}

/** In the place of all that were noted. */
export function writeTimes(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: Whole,
  times: Iterable<readonly [part: string, time: PartTime]>,
) {
  db.prepare(`DELETE FROM sync_item_clock WHERE ${OF_WHOLE}`).run({ libraryId, kind, id })
  const insert = db.prepare(`
    INSERT INTO sync_item_clock (library_id, kind, item_id, ts, device_id, row_hash, seed)
    VALUES (?, ?, ?, ?, ?, ?, ?)`)
  for (const [part, { ts, deviceId, from, isNew }] of times) {
    insert.run(libraryId, kind, `${id}:${part}`, ts, deviceId, from, isNew ? NEW : TOLD)
  }
}

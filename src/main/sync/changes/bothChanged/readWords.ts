/**
 * People are told of what others saved while they were at the same item. By the clocks alone that can't be known: they
 * may be apart, or somebody offline. Each line says what its change began from. Where that is not as the clocks have
 * it, it is noted here.
 */

import type { DatabaseSync } from 'node:sqlite'
import { thisDeviceId } from '../../../storage/device.ts'
import { remember } from '../../../storage/remembered/recall.ts'
import { VERSIONS } from '../items/kinds.ts'
import { bringsWords, hasWordsSince, sentTimes, timeOfWords } from '../items/partTimes.ts'
import type { ChangeMeta, ChangePayload } from '../items/payload.ts'

/** What is saved within so many seconds is of the same time. */
export const AT_ONCE_SECONDS = 5

/** Before anything of the change is stored. */
export function noteReading(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  meta: Pick<ChangeMeta, 'ts' | 'deviceId'>,
) {
  const { kind, id, changedAt } = payload
  // Older versions don't say what they began from.
  if ((kind !== 'block' && kind !== 'prompt') || !changedAt || !bringsWords(payload)) return
  const { table, parent } = VERSIONS[kind]
  const mine = db
    .prepare(`
      SELECT created_at AS at, (SELECT max(rowid) FROM ${table}) AS last FROM ${table}
      WHERE ${parent} = ? AND author_id = ? ORDER BY rowid DESC LIMIT 1`)
    .get(id, thisDeviceId(db)) as { at: string; last: number } | undefined
  if (!mine) return
  const known = [...sentTimes(kind, payload, meta)].map(([part, { ts, from }]) => [
    part,
    from ?? ts,
  ])
  const isRead = !hasWordsSince(db, libraryId, id, Object.fromEntries(known))
  const seemsRead =
    Date.parse(timeOfWords(payload, meta)) - Date.parse(mine.at) > AT_ONCE_SECONDS * 1000
  if (seemsRead === isRead) return
  const { ts, deviceId } = meta
  const key = [id, deviceId, String(mine.last)] as const
  remember(db, libraryId, isRead ? 'read' : 'unread', key, { ts, deviceId, version: mine.last })
}

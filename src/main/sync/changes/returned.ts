/**
 * Somebody took an item away from a team, and yet it is there: an owner has restored it, or what was written in it
 * meanwhile has stayed as a copy. Either has another id, and what named the old one names this one, on every
 * computer. What was restored also goes on with the history that this computer has of it, and nobody can restore it
 * a second time.
 */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { copyHistory, idOfReturned } from '../../library/becomeAnother.ts'
import { NAMES, nameNext } from '../../library/idColumns.ts'
import { thisDeviceId } from '../../storage/device.ts'
import { getLibrary } from '../../storage/libraries.ts'
import { finish, withTransaction } from '../../storage/transactions.ts'
import { readClock, writeClock } from './clocks.ts'
import { readItemRow } from './columns.ts'
import { kindIn } from './kinds.ts'
import { waitingRow } from './outbox.ts'
import type { ChangePayload } from './payload.ts'

type Returned = {
  /** How it is remembered: that it left, or what stayed instead. */
  what: 'left' | 'instead'
  key: string
  kind: 'block' | 'prompt'
  id: string
  leftAt: string
  /** It may have been taken away and restored more than once. The last of these is here. */
  nextIds: string[]
}

/** For a copy that stays in the place of an item. Its line tells the others. */
export function noteInstead(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: Pick<ChangePayload, 'kind' | 'id'>,
  insteadOf: string,
) {
  const key = `${id}:${kind}`
  if (readClock(db, libraryId, 'instead', key)) return
  writeClock(db, libraryId, 'instead', key, { ts: '', deviceId: '', seed: 0, rowHash: insteadOf })
}

export function followReturned(db: DatabaseSync, libraryId: string) {
  if (libraryId === PERSONAL_LIBRARY_ID) return
  const returned = [...findCopies(db, libraryId), ...findRestored(db, libraryId)]
  if (returned.length === 0) return
  const placeOf = ({ kind, id }: Returned) =>
    String(readItemRow(db, kind, id)?.workspace_id ?? libraryId)
  const followed = db.prepare(`
    UPDATE sync_item_clock SET seed = 1 WHERE library_id = ? AND kind = ? AND item_id = ?`)
  withTransaction(db, () => {
    for (const item of returned) {
      const place = placeOf(item)
      // What was written in it since, in another library, isn't the team's.
      const until = place === libraryId ? null : item.leftAt
      if (item.what === 'left') copyHistory(db, place, item, item.nextIds, until)
      followed.run(libraryId, item.what, item.key)
    }
    // One's own prompts go on with the one that was taken, where that is here.
    const gone = returned.filter((item) => placeOf(item) === libraryId)
    finish(nameNext(db, NAMES, [PERSONAL_LIBRARY_ID], lastIds(gone)))
    finish(nameNext(db, NAMES, [libraryId], lastIds(returned), isOurs(db, libraryId)))
  })
}

/** Whoever says so can't take the place of an item that is still here. */
function findCopies(db: DatabaseSync, libraryId: string): Returned[] {
  return db
    .prepare(`
      SELECT copy.item_id AS key, item.item_id AS itemKey, item.ts AS leftAt
      FROM sync_item_clock AS copy JOIN sync_item_clock AS item
        ON item.library_id = copy.library_id AND item.kind = 'left'
          AND item.item_id = copy.row_hash || substr(copy.item_id, instr(copy.item_id, ':'))
      WHERE copy.library_id = ? AND copy.kind = 'instead' AND copy.seed = 0`)
    .all(libraryId)
    .map((row) => {
      const [key, leftAt] = [String(row.key), String(row.leftAt)]
      const [id, kind] = String(row.itemKey).split(':') as [string, Returned['kind']]
      return { what: 'instead', key, kind, id, leftAt, nextIds: [key.split(':')[0]] }
    })
}

/** Of most that left, nobody has ever heard again. */
function findRestored(db: DatabaseSync, libraryId: string): Returned[] {
  const left = db
    .prepare(`
      SELECT item_id AS key, ts AS leftAt FROM sync_item_clock AS item
      WHERE library_id = ? AND kind = 'left' AND seed = 0 AND (row_hash IS NULL OR EXISTS (
        SELECT 1 FROM sync_item_clock AS next
        WHERE next.library_id = item.library_id AND next.item_id = item.row_hash
          AND next.kind = substr(item.item_id, instr(item.item_id, ':') + 1)))`)
    .all(libraryId)
  return left.flatMap(({ key, leftAt }) => {
    const [id, kind] = String(key).split(':') as [string, Returned['kind']]
    const nextIds: string[] = []
    let found = 0
    let last = id
    for (let at: string | undefined = String(leftAt); at; ) {
      last = idOfReturned(last, at)
      nextIds.push(last)
      if (readItemRow(db, kind, last)?.workspace_id === libraryId) found = nextIds.length
      at = readClock(db, libraryId, 'left', `${last}:${kind}`)?.ts
    }
    if (found === 0) return []
    const item = { what: 'left' as const, key: String(key), kind, id, leftAt: String(leftAt) }
    return [{ ...item, nextIds: nextIds.slice(0, found) }]
  })
}

/** What stayed instead of an item may have been taken away, too. */
function lastIds(returned: readonly Returned[]): Map<string, string> {
  const next = new Map(returned.map(({ id, nextIds }) => [id, nextIds.at(-1)!]))
  const last = (id: string) => {
    const passed = new Set([id])
    // A Set adds nothing twice: so this ends even where somebody says that two are each other's.
    for (const at of passed) if (next.has(at)) passed.add(next.get(at)!)
    return [...passed].at(-1)!
  }
  return new Map([...next.keys()].map((id) => [id, last(id)]))
}

/**
 * History is each computer's own. Whoever brought the item back has turned the team's prompts, but for those that
 * somebody else was still writing: they turn theirs.
 */
function isOurs(db: DatabaseSync, libraryId: string) {
  const self = thisDeviceId(db)
  const isReader = getLibrary(libraryId)?.role === 'reader'
  return ({ table, id }: { table: string; id: string }): boolean => {
    const kind = kindIn(table)
    if (!kind) return true
    const isMine =
      waitingRow(db, libraryId, kind, id) !== null ||
      readClock(db, libraryId, kind, id)?.deviceId === self
    return isMine && !isReader
  }
}

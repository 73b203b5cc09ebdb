/**
 * Somebody moved an item away from a team, and yet it is there: an owner has restored it, or what was written in it
 * meanwhile has stayed as a copy. Either has another id, and what named the old one names this one, on every
 * computer, but for the own prompts of whoever has taken it home. What was restored also goes on with the history
 * that this computer has of it, and nobody can restore it a second time.
 */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../../shared/items.ts'
import { copyHistory, idOfReturned } from '../../../library/becomeAnother.ts'
import { NAMES, nameNext } from '../../../library/idColumns.ts'
import { thisDeviceId } from '../../../storage/device.ts'
import { getLibrary } from '../../../storage/libraries.ts'
import type { Row } from '../../../storage/records.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { perhapsRestored } from '../../../storage/remembered/queries.ts'
import { recall, recallAll, remember } from '../../../storage/remembered/recall.ts'
import { finish, withTransaction } from '../../../storage/transactions.ts'
import { historyHasVersion } from '../belongings/versions.ts'
import { readItemRow } from '../items/columns.ts'
import { kindIn } from '../items/kinds.ts'
import { waitingRow } from '../items/outbox.ts'
import type { ChangePayload } from '../items/payload.ts'

type Returned = {
  /** The id of the copy that stayed in its place, if it wasn't restored. */
  copy?: string
  kind: 'block' | 'prompt'
  id: string
  movedAt: string
  /** It may have been moved away and restored more than once. The last of these is here. */
  nextIds: string[]
}

/** For a copy that stays in the place of an item. Its line tells the others. */
export function noteInstead(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: Pick<ChangePayload, 'kind' | 'id'>,
  insteadOf: string,
) {
  if (recall(db, libraryId, 'insteadOf', [id, kind])) return
  remember(db, libraryId, 'insteadOf', [id, kind], { itemId: insteadOf, isFollowed: 0 })
}

export function followReturned(db: DatabaseSync, libraryId: string) {
  if (libraryId === PERSONAL_LIBRARY_ID) return
  const returned = [...findCopies(db, libraryId), ...findRestored(db, libraryId)]
  if (returned.length === 0) return
  const placeOf = ({ kind, id }: Returned) =>
    String(readItemRow(db, kind, id)?.workspace_id ?? libraryId)
  const isKnown = (table: string, version: Row) => historyHasVersion(db, table, version)
  withTransaction(db, () => {
    for (const item of returned) {
      const place = placeOf(item)
      // What was written in it since, in another library, isn't the team's.
      const until = place === libraryId ? null : item.movedAt
      if (!item.copy) copyHistory(db, place, item, item.nextIds, until, isKnown)
      noteFollowed(db, libraryId, item)
    }
    // One's own prompts go on with the one that was moved, where that is here.
    const gone = returned.filter((item) => placeOf(item) === libraryId)
    finish(nameNext(db, NAMES, [PERSONAL_LIBRARY_ID], lastIds(gone)))
    finish(nameNext(db, NAMES, [libraryId], lastIds(returned), isOurs(db, libraryId)))
  })
}

/** Only of items that were moved away: no line can put a copy in the place of one that is still here. */
function findCopies(db: DatabaseSync, libraryId: string): Returned[] {
  return recallAll(db, libraryId, 'insteadOf').flatMap(({ key, itemId, isFollowed }) => {
    const [copy, kind] = key as [string, Returned['kind']]
    const moved = isFollowed ? null : recall(db, libraryId, 'movedAway', [itemId!, kind])
    return moved ? { copy, kind, id: itemId!, movedAt: moved.movedAt, nextIds: [copy] } : []
  })
}

function findRestored(db: DatabaseSync, libraryId: string): Returned[] {
  return perhapsRestored(db, libraryId).flatMap(({ id, kind, movedAt }) => {
    const nextIds: string[] = []
    let found = 0
    let last = id
    for (let at: string | undefined = movedAt; at; ) {
      last = idOfReturned(last, at)
      nextIds.push(last)
      if (readItemRow(db, kind, last)?.workspace_id === libraryId) found = nextIds.length
      at = recall(db, libraryId, 'movedAway', [last, kind])?.movedAt
    }
    return found > 0 ? { kind, id, movedAt, nextIds: nextIds.slice(0, found) } : []
  })
}

function noteFollowed(db: DatabaseSync, libraryId: string, { copy, kind, id }: Returned) {
  const what = copy ? 'insteadOf' : 'movedAway'
  const known = recall(db, libraryId, what, [copy ?? id, kind])!
  remember(db, libraryId, what, [copy ?? id, kind], { ...known, isFollowed: 1 })
}

/** What stayed instead of an item may have been moved away, too. */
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
 * Eva has restored the item, and her computer had the team's prompts name the new one. Dan was still writing in one of
 * them: that, his computer changes. History is each computer's own.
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

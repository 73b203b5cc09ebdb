/**
 * Somebody moved an item to another library while it was edited here, or before they had heard of an
 * edit. It goes where it was moved to, and the edit stays where others may read it: as a copy that says
 * so. Whoever made the edit parts the two, once everything that came with the move has been read.
 */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../shared/items.ts'
import { becomeAnother, idOfReturned, isTaken } from '../../library/becomeAnother.ts'
import { copyBlock, deleteBlock, getBlock } from '../../library/blocks/blocks.ts'
import { NAMES, nameNext } from '../../library/idColumns.ts'
import { embeddedBlockIds } from '../../library/itemState.ts'
import { handNotesOn } from '../../library/notes.ts'
import { copyPrompt, deletePrompt, getPrompt } from '../../library/prompts/prompts.ts'
import { UnreadableError } from '../../library/unreadable.ts'
import { thisDeviceId } from '../../storage/device.ts'
import { getLibrary, isLibraryVisible } from '../../storage/libraries.ts'
import { finish, withTransaction } from '../../storage/transactions.ts'
import { heldClock, readClock, writeClock } from './clocks.ts'
import { readItemRow } from './columns.ts'
import { forgetLeft, noteLeft, overruledMove } from './leaving.ts'
import { keepOwnRating } from './marks.ts'
import { resend, waitingRow } from './outbox.ts'
import { keepLeftBlocks } from './ownBlocks.ts'
import { hasWordsAfter, heldTimes, oldest, sentTimes } from './partTimes.ts'
import type { ChangeMeta, ChangePayload, Heard } from './payload.ts'
import { noteInstead } from './returned.ts'
import { changedBelongings, type MovedItem, unheardOf } from './unheard.ts'

export function noteMovedEdit(
  db: DatabaseSync,
  libraryId: string,
  item: MovedItem & { heard?: Heard | undefined },
  { ts, deviceId }: Pick<ChangeMeta, 'ts' | 'deviceId'>,
  unheard = unheardOf(db, libraryId, item, ts),
) {
  const key = `${item.id}:${item.kind}`
  const known = readClock(db, libraryId, 'moved', key)
  if (known && known.ts > ts) return
  writeClock(db, libraryId, 'moved', key, { ts, deviceId, rowHash: unheard.join(' '), seed: 0 })
}

/**
 * For an item whose line this computer has written. Others may have edited it after it was moved away, without
 * having heard of that: whoever edits it last parts the two, and that is this computer by now.
 */
export function noteWrittenHere(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  meta: Pick<ChangeMeta, 'ts' | 'deviceId'>,
) {
  const { kind, id, op, heard } = payload
  if (kind !== 'block' && kind !== 'prompt') return
  if (heard) noteLeft(db, libraryId, 'left', payload, meta)
  if (op === 'delete') return
  const moved = overruledMove(db, libraryId, payload)
  forgetLeft(db, libraryId, payload)
  if (moved) noteMovedEdit(db, libraryId, { kind, id }, moved)
}

/**
 * The same for what somebody edited who can't write here any more: this computer sends it. `isOurs` is asked for
 * the computers that edited an item and moved it.
 */
export function takeOverMovedEdits(
  db: DatabaseSync,
  libraryId: string,
  isOurs: (editor: string, mover: string) => boolean,
) {
  const edited = db
    .prepare(`
      SELECT item_id AS key, device_id AS mover FROM sync_item_clock
      WHERE library_id = ? AND kind = 'overruled'`)
    .all(libraryId)
  const items = edited.flatMap(({ key, mover }) => {
    const [id, kind] = String(key).split(':') as [string, MovedItem['kind']]
    const row = readItemRow(db, kind, id)
    const isHere = row?.workspace_id === libraryId && row.deleted_at === null
    const clock = isHere ? readClock(db, libraryId, kind, id) : null
    return clock && isOurs(clock.deviceId, String(mover)) ? { kind, id } : []
  })
  if (items.length > 0) withTransaction(db, () => resend(db, libraryId, items))
}

/** Whoever moved an item away has brought it back since: then there is nothing to part. */
export function forgetMovedEdit(
  db: DatabaseSync,
  libraryId: string,
  { kind, id, op }: ChangePayload,
  { ts, deviceId }: ChangeMeta,
) {
  if (op === 'delete') return
  db.prepare(`
    DELETE FROM sync_item_clock
    WHERE library_id = ? AND kind = 'moved' AND item_id = ? AND device_id = ? AND ts < ?`).run(
    libraryId,
    `${id}:${kind}`,
    deviceId,
    ts,
  )
}

/** For an item that was moved away later than it was edited. Gives whether something of it stays here. */
export function noteUnheard(
  db: DatabaseSync,
  libraryId: string,
  { kind, id, heard }: ChangePayload,
  meta: ChangeMeta,
): boolean {
  if (kind !== 'block' && kind !== 'prompt') return false
  const unheard = unheardOf(db, libraryId, { kind, id, heard }, meta.ts)
  if (unheard.length > 0) noteMovedEdit(db, libraryId, { kind, id }, meta, unheard)
  return unheard.length > 0
}

/**
 * Two computers moved an item out of one library, each into another. Where it was put last, it stays;
 * from the other one, whoever had put it there takes it away again.
 */
export function noteSecondMove(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  meta: ChangeMeta,
  otherId: string,
) {
  const { kind, id } = payload
  if (kind !== 'block' && kind !== 'prompt') return
  const movedHere = oldest(sentTimes(kind, payload, meta))
  const left = readClock(db, libraryId, kind, id)
  if (left) {
    // Whoever had taken it too has given it back.
    if (movedHere > left.ts) noteSecondTaker(db, payload, meta, otherId)
    return
  }
  // Without a third library, it is still to be heard that the item has left one of the two.
  const third = db.prepare(`
    SELECT 1 FROM libraries JOIN sync_item_clock ON library_id = libraries.id
    WHERE libraries.id NOT IN (?, ?) AND sync_item_clock.kind = ? AND item_id = ?`)
  if (!third.get(libraryId, otherId, kind, id)) return
  if (otherId === PERSONAL_LIBRARY_ID && !meta.ownMember) {
    // Somebody else never hears where it went: both keep what they have.
    noteTwin(db, otherId, { kind, id }, { ...meta, ts: movedHere })
    return keepOwnRating(db, libraryId, { kind, id }, meta)
  }
  const movedThere = oldest(heldTimes(db, otherId, kind, id))
  if (movedHere <= movedThere) return
  const last = heldClock(db, otherId, kind, id)!
  if (last.ts > movedThere && last.deviceId !== thisDeviceId(db)) {
    // Others have changed it there meanwhile, who may never hear of this library: both keep what they have.
    noteTwin(db, otherId, { kind, id }, { ...meta, ts: movedHere })
  } else noteMovedEdit(db, otherId, { kind, id }, { ...meta, ts: movedHere })
}

function noteTwin(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: Pick<ChangePayload, 'kind' | 'id'>,
  { ts, deviceId }: Pick<ChangeMeta, 'ts' | 'deviceId'>,
) {
  writeClock(db, libraryId, 'twin', `${id}:${kind}`, { ts, deviceId, rowHash: null, seed: 0 })
}

/** For an item that lies in another library here: whether it is this computer that took it there. */
export function isTakenHere(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: Pick<ChangePayload, 'kind' | 'id'>,
): boolean {
  const isWaiting = waitingRow(db, libraryId, kind, id)?.op === 'delete'
  return isWaiting || readClock(db, libraryId, kind, id)?.deviceId === thisDeviceId(db)
}

/**
 * Two people have taken one item home. Only one of them may bring it back under its id: the other would never
 * see it there. So whoever took it first has another one from now on.
 */
export function noteSecondTaker(
  db: DatabaseSync,
  { kind, id }: ChangePayload,
  { ownMember, deviceId }: ChangeMeta,
  place: string,
) {
  if (place !== PERSONAL_LIBRARY_ID || ownMember) return
  noteTwin(db, place, { kind, id }, { ts: new Date().toISOString(), deviceId })
}

/** Libraries without a folder have no passes of their own. */
export function partInUnsynced(db: DatabaseSync) {
  const places = db
    .prepare(`
      SELECT DISTINCT libraries.id FROM libraries JOIN sync_item_clock AS clock
        ON library_id = libraries.id AND clock.kind IN ('moved', 'twin')
      WHERE location IS NULL`)
    .all()
  for (const { id } of places) partMovedEdits(db, String(id))
}

export function partMovedEdits(db: DatabaseSync, libraryId: string) {
  // What isn't done now waits.
  if (!isLibraryVisible(libraryId) || getLibrary(libraryId)?.role === 'reader') return
  const waiting = db
    .prepare(`
      SELECT kind AS what, item_id AS key, ts, row_hash AS unheard FROM sync_item_clock
      WHERE library_id = ? AND kind IN ('moved', 'twin')
      ORDER BY item_id LIKE '%:block'`)
    .all(libraryId)
  const forget = db.prepare(`
    DELETE FROM sync_item_clock WHERE library_id = ? AND kind = ? AND item_id = ?`)
  for (const { what, key, ts, unheard } of waiting) {
    const [id, kind] = String(key).split(':') as [string, MovedItem['kind']]
    try {
      withTransaction(db, () => {
        forget.run(libraryId, what, key)
        const written = unheard ? String(unheard).split(' ') : []
        if (what === 'moved') partMovedEdit(db, libraryId, { kind, id }, String(ts), written)
        else partTwins(db, libraryId, { kind, id }, String(ts))
      })
    } catch (error) {
      // While a part of it is damaged, it can't be copied, and stays in the old place.
      if (!(error instanceof UnreadableError)) throw error
    }
  }
}

/** Another computer of this person may have done it already. */
function partTwins(db: DatabaseSync, libraryId: string, { kind, id }: MovedItem, movedAt: string) {
  const row = readItemRow(db, kind, id)
  const isHere = row?.workspace_id === libraryId && row.deleted_at === null
  if (!isHere || isTaken(db, kind, idOfReturned(id, movedAt))) return
  const nextId = becomeAnother(db, libraryId, kind, id, movedAt)
  if (libraryId !== PERSONAL_LIBRARY_ID) noteInstead(db, libraryId, { kind, id: nextId }, id)
}

function partMovedEdit(
  db: DatabaseSync,
  libraryId: string,
  item: MovedItem,
  movedAt: string,
  unheard: readonly string[],
) {
  const { kind, id } = item
  const stored = kind === 'block' ? getBlock(id, libraryId) : getPrompt(id, libraryId)
  const clock = readClock(db, libraryId, kind, id)
  const isEdit =
    waitingRow(db, libraryId, kind, id) !== null || clock?.deviceId === thisDeviceId(db)
  // What is part of a prompt goes or stays with that.
  const promptId = stored && 'scopedToPromptId' in stored ? stored.scopedToPromptId : null
  if (promptId && getPrompt(promptId, libraryId)) return
  // Deleted here as well, it is only where it was moved to.
  if (!stored) return noteLeft(db, libraryId, 'left', item, { ts: movedAt, deviceId: '' })
  // It may have come back, or be changed by others, since.
  if (!isEdit && clock?.ts !== movedAt) return
  const hasNewWords = hasWordsAfter(db, libraryId, item, movedAt)
  const added = [...unheard, ...changedBelongings(db, libraryId, item, () => movedAt)]
  const isCopied = (hasNewWords || added.length > 0) && !stored.unreadable
  const ownBlocks = kind === 'prompt' ? embeddedBlockIds(db, [id]) : []
  if (kind === 'prompt') keepLeftBlocks(db, libraryId, id)
  const move = { ts: movedAt, deviceId: '' }
  for (const own of ownBlocks) noteLeft(db, libraryId, 'left', { kind: 'block', id: own }, move)
  noteLeft(db, libraryId, 'left', item, move)
  if (isCopied) {
    const input = { folderId: stored.folderId, name: `${stored.name} (edited while it was moved)` }
    const copy =
      kind === 'block' ? copyBlock(id, input, libraryId) : copyPrompt(id, input, libraryId)
    if (libraryId !== PERSONAL_LIBRARY_ID) {
      finish(nameNext(db, NAMES, [libraryId], new Map([[id, copy!.id]])))
      noteInstead(db, libraryId, { kind, id: copy!.id }, id)
    }
    handNotesOn(db, kind, id, copy!.id, movedAt, added)
    // The files go on in the copy. Where the item is now, it has its own.
    db.prepare(`
      DELETE FROM prompt_files WHERE prompt_id = ? AND workspace_id = ?
        AND id IN (SELECT value FROM json_each(?))`).run(id, libraryId, JSON.stringify(added))
  }
  if (kind === 'block') deleteBlock(id, libraryId)
  else deletePrompt(id, libraryId)
}

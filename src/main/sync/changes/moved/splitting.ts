/**
 * Somebody moved an item to another library while it was edited here, or before they had heard of an
 * edit. It goes where it was moved to, and the edit stays where others may read it: as a copy that says
 * so. Whoever made the edit splits the two, once everything that came with the move has been read.
 */

import type { DatabaseSync } from 'node:sqlite'
import { PERSONAL_LIBRARY_ID } from '../../../../shared/items.ts'
import { becomeAnother, idOfReturned, isTaken } from '../../../library/becomeAnother.ts'
import { copyBlock, deleteBlock, getBlock } from '../../../library/blocks/blocks.ts'
import { NAMES, nameNext } from '../../../library/idColumns.ts'
import { embeddedBlockIds } from '../../../library/itemState.ts'
import { handNotesOn } from '../../../library/notes.ts'
import { copyPrompt, deletePrompt, getPrompt } from '../../../library/prompts/prompts.ts'
import { UnreadableError } from '../../../library/unreadable.ts'
import { thisDeviceId } from '../../../storage/device.ts'
import { getLibrary, isLibraryVisible } from '../../../storage/libraries.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import {
  forget,
  librariesThatRecall,
  recall,
  recallAll,
  remember,
} from '../../../storage/remembered/recall.ts'
import { finish, withTransaction } from '../../../storage/transactions.ts'
import { keepOwnRating } from '../belongings/marks.ts'
import { keepMovedBlocks } from '../belongings/ownBlocks.ts'
import { heldClock } from '../items/clocks.ts'
import { readItemRow } from '../items/columns.ts'
import { resend, waitingRow } from '../items/outbox.ts'
import { hasWordsAfter, heldTimes, oldest, sentTimes } from '../items/partTimes.ts'
import type { ChangeMeta, ChangePayload, Heard } from '../items/payload.ts'
import { dropOldBelongings, forgetMove, moveBeforeEdits, noteMove } from './movedAway.ts'
import { noteInstead } from './returned.ts'
import { changedBelongings, type MovedItem, unheardOf } from './unheard.ts'

export function noteToSplit(
  db: DatabaseSync,
  libraryId: string,
  item: MovedItem & { heard?: Heard | undefined },
  { ts, deviceId }: Pick<ChangeMeta, 'ts' | 'deviceId'>,
  unheard = unheardOf(db, libraryId, item, ts),
) {
  const key = [item.id, item.kind] as const
  const known = recall(db, libraryId, 'toSplit', key)
  if (known && known.movedAt > ts) return
  const move = { movedAt: ts, movedBy: deviceId, unheard: unheard.join(' ') }
  remember(db, libraryId, 'toSplit', key, move)
}

/**
 * For an item whose line this computer has written. Others may have edited it after it was moved away, without
 * having heard of that: whoever edits it last splits the two, and that is this computer by now.
 */
export function noteWrittenHere(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  meta: Pick<ChangeMeta, 'ts' | 'deviceId'>,
) {
  const { kind, id, op, heard } = payload
  if (kind !== 'block' && kind !== 'prompt') return
  if (heard) noteMove(db, libraryId, 'movedAway', payload, meta)
  if (op === 'delete') return
  const moved = moveBeforeEdits(db, libraryId, payload)
  forgetMove(db, libraryId, payload)
  if (moved) noteToSplit(db, libraryId, { kind, id }, moved)
}

/**
 * The same for what somebody edited who can't write here any more: this computer sends it. `isOurs` is asked for
 * the computers that edited an item and moved it.
 */
export function takeOverSplits(
  db: DatabaseSync,
  libraryId: string,
  isOurs: (editor: string, mover: string) => boolean,
) {
  const items = recallAll(db, libraryId, 'stillHere').flatMap(({ key, movedBy }) => {
    const [id, kind] = key as [string, MovedItem['kind']]
    const row = readItemRow(db, kind, id)
    const isHere = row?.workspace_id === libraryId && row.deleted_at === null
    const clock = isHere ? readClock(db, libraryId, kind, id) : null
    return clock && isOurs(clock.deviceId, movedBy) ? { kind, id } : []
  })
  if (items.length > 0) withTransaction(db, () => resend(db, libraryId, items))
}

/** Whoever moved an item away has brought it back since: then there is nothing to split. */
export function forgetToSplit(
  db: DatabaseSync,
  libraryId: string,
  { kind, id, op }: ChangePayload,
  { ts, deviceId }: ChangeMeta,
) {
  if (op === 'delete' || (kind !== 'block' && kind !== 'prompt')) return
  const moved = recall(db, libraryId, 'toSplit', [id, kind])
  const isBack = moved?.movedBy === deviceId && moved.movedAt < ts
  if (!isBack) return
  forget(db, libraryId, 'toSplit', [id, kind])
  dropOldBelongings(db, libraryId, kind, id)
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
  if (unheard.length > 0) noteToSplit(db, libraryId, { kind, id }, meta, unheard)
  return unheard.length > 0
}

/**
 * Two computers moved an item out of one library, each into another. Where it was put last, it stays;
 * from the other one, whoever had put it there removes it again.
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
  const gone = readClock(db, libraryId, kind, id)
  if (gone) {
    // Whoever had moved it too has given it back.
    if (movedHere > gone.ts) noteSecondMover(db, payload, meta, otherId)
    return
  }
  // Without a third library, it is still to be heard that the item was moved out of one of the two.
  const places = librariesThatRecall(db, kind, [id])
  if (places.every((place) => place === libraryId || place === otherId)) return
  if (otherId === PERSONAL_LIBRARY_ID && !meta.ownMember) {
    // Somebody else never hears where it went: both keep what they have.
    noteNeedsOtherId(db, otherId, { kind, id }, { ...meta, ts: movedHere })
    return keepOwnRating(db, libraryId, { kind, id }, meta)
  }
  const last = heldClock(db, otherId, kind, id)
  // A library without a folder has no clocks: this computer has put the item there.
  if (!last) return
  const movedThere = oldest(heldTimes(db, otherId, kind, id))
  if (movedHere <= movedThere) return
  if (last.ts > movedThere && last.deviceId !== thisDeviceId(db)) {
    // Others have changed it there meanwhile, who may never hear of this library: both keep what they have.
    noteNeedsOtherId(db, otherId, { kind, id }, { ...meta, ts: movedHere })
  } else noteToSplit(db, otherId, { kind, id }, { ...meta, ts: movedHere })
}

function noteNeedsOtherId(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: Pick<ChangePayload, 'kind' | 'id'>,
  { ts, deviceId }: Pick<ChangeMeta, 'ts' | 'deviceId'>,
) {
  remember(db, libraryId, 'needsOtherId', [id, kind], { movedAt: ts, movedBy: deviceId })
}

/** For an item that lies in another library here: whether it is this computer that moved it there. */
export function isMovedFromHere(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: Pick<ChangePayload, 'kind' | 'id'>,
): boolean {
  const isWaiting = waitingRow(db, libraryId, kind, id)?.op === 'delete'
  return isWaiting || readClock(db, libraryId, kind, id)?.deviceId === thisDeviceId(db)
}

/**
 * Two people have moved one item home. Only one of them may bring it back under its id: the other would never
 * see it there. So whoever moved it first has another one from now on.
 */
export function noteSecondMover(
  db: DatabaseSync,
  { kind, id }: ChangePayload,
  { ownMember, deviceId }: ChangeMeta,
  place: string,
) {
  if (place !== PERSONAL_LIBRARY_ID || ownMember) return
  noteNeedsOtherId(db, place, { kind, id }, { ts: new Date().toISOString(), deviceId })
}

/** Libraries without a folder have no passes of their own. */
export function splitInUnsynced(db: DatabaseSync) {
  const places = db.prepare('SELECT id FROM libraries WHERE location IS NULL').all()
  for (const { id } of places) splitMovedEdits(db, String(id))
}

export function splitMovedEdits(db: DatabaseSync, libraryId: string) {
  // What isn't done now waits.
  if (!isLibraryVisible(libraryId) || getLibrary(libraryId)?.role === 'reader') return
  const waiting = (['toSplit', 'needsOtherId'] as const).flatMap((what) =>
    recallAll(db, libraryId, what).map((move) => ({ ...move, what })),
  )
  // Prompts first: what is embedded in them goes or stays with them.
  const rank = (key: readonly string[]) => Number(key[1] === 'block')
  for (const { what, key, movedAt } of waiting.toSorted((a, b) => rank(a.key) - rank(b.key))) {
    const [id, kind] = key as [string, MovedItem['kind']]
    try {
      withTransaction(db, () => {
        if (what === 'toSplit' && kind === 'block' && isInPrompt(libraryId, id)) return
        const unheard = recall(db, libraryId, 'toSplit', key)?.unheard
        const written = unheard ? unheard.split(' ') : []
        forget(db, libraryId, what, key)
        if (what === 'toSplit') splitMovedEdit(db, libraryId, { kind, id }, movedAt, written)
        else giveOtherId(db, libraryId, { kind, id }, movedAt)
      })
    } catch (error) {
      // While a part of it is damaged, it can't be copied, and stays in the old place.
      if (!(error instanceof UnreadableError)) throw error
    }
  }
}

/** What is part of a prompt goes or stays with that: it waits, since the prompt's own line comes later. */
function isInPrompt(libraryId: string, blockId: string): boolean {
  const promptId = getBlock(blockId, libraryId)?.scopedToPromptId
  return Boolean(promptId && getPrompt(promptId, libraryId))
}

/** Another computer of this person may have done it already. */
function giveOtherId(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: MovedItem,
  movedAt: string,
) {
  const row = readItemRow(db, kind, id)
  const isHere = row?.workspace_id === libraryId && row.deleted_at === null
  // By the time alone, it would get the id of the one that is restored in the library that both were moved from.
  const movedAs = `${movedAt} ${libraryId}`
  if (!isHere || isTaken(db, kind, idOfReturned(id, movedAs))) return
  const nextId = becomeAnother(db, libraryId, kind, id, movedAs, 'resend')
  if (libraryId !== PERSONAL_LIBRARY_ID) noteInstead(db, libraryId, { kind, id: nextId }, id)
}

function splitMovedEdit(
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
  // Deleted here as well, it is only where it was moved to.
  if (!stored) return noteMove(db, libraryId, 'movedAway', item, { ts: movedAt, deviceId: '' })
  // It may have come back, or be changed by others, since.
  if (!isEdit && clock?.ts !== movedAt) return
  const hasNewWords = hasWordsAfter(db, libraryId, item, movedAt)
  const added = [...unheard, ...changedBelongings(db, libraryId, item, () => movedAt)]
  const isCopied = (hasNewWords || added.length > 0) && !stored.unreadable
  const ownBlocks = kind === 'prompt' ? embeddedBlockIds(db, [id]) : []
  if (kind === 'prompt') keepMovedBlocks(db, libraryId, id)
  const move = { ts: movedAt, deviceId: '' }
  for (const own of ownBlocks)
    noteMove(db, libraryId, 'movedAway', { kind: 'block', id: own }, move)
  noteMove(db, libraryId, 'movedAway', item, move)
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

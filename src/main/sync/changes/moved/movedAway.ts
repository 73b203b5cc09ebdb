/**
 * Blocks and prompts that went to another library. Their lines bring no row, since their text is
 * not for this library any more: what is here moves to the deleted items, from where an owner can
 * bring it back.
 */

import type { DatabaseSync } from 'node:sqlite'
import { deleteAttachmentsOnCommit } from '../../../library/attachments.ts'
import { idOfReturned } from '../../../library/becomeAnother.ts'
import type { Row } from '../../../storage/records.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { forget, recall, remember } from '../../../storage/remembered/recall.ts'
import { updateRow } from '../../../storage/rows.ts'
import { rememberAuthor } from '../belongings/commentAuthors.ts'
import { KINDS } from '../items/kinds.ts'
import { waitingRow } from '../items/outbox.ts'
import { hasParts, heldTimes, oldest } from '../items/partTimes.ts'
import type { ChangeMeta, ChangePayload } from '../items/payload.ts'
import { payloadHash } from '../items/payloadHash.ts'

type Move = Pick<ChangeMeta, 'ts' | 'deviceId'>

export function markMovedAway(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  { ts, deviceId }: ChangeMeta,
  here: Row,
) {
  const movedAt = moveBeforeEdits(db, libraryId, payload)?.ts ?? ts
  noteMove(db, libraryId, 'movedAway', payload, { ts: movedAt, deviceId })
  // By this hash the clocks of all that was moved so are known.
  const hash = payloadHash(payload)
  const isBlock = payload.kind === 'block'
  const prompt = isBlock && movedPrompt(db, libraryId, here.scoped_to_prompt_id, hash)
  const deletedAt = here.deleted_at ?? (prompt ? prompt.deleted_at : ts)
  if (here.deleted_at === null) {
    const { table } = isBlock ? KINDS.block : KINDS.prompt
    updateRow(db, table, payload.id, {
      deleted_at: deletedAt,
      deleted_by: deviceId,
      updated_by: deviceId,
      updated_via: payload.via,
    })
  }
  if (isBlock) return
  // Only blocks that are deleted at the same time as their prompt come back with it. These may have been moved some
  // time before, when somebody had still edited the prompt, and have stayed with it.
  const ownBlocks = db
    .prepare(`
      SELECT id, deleted_at AS deletedAt FROM blocks
      WHERE scoped_to_prompt_id = ? AND workspace_id = ?`)
    .all(payload.id, libraryId) as { id: string; deletedAt: string | null }[]
  for (const own of ownBlocks) {
    const moved = recall(db, libraryId, 'movedAway', [own.id, 'block'])
    const isAlong = moved && moved.movedAt <= (own.deletedAt ?? moved.movedAt)
    if (isAlong) updateRow(db, 'blocks', own.id, { deleted_at: deletedAt })
  }
}

/** When an item was moved away that is here still, or again, since somebody has edited it. */
export function moveBeforeEdits(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: Pick<ChangePayload, 'kind' | 'id'>,
): Move | null {
  const moved = recall(db, libraryId, 'stillHere', [id, kind])
  if (!moved || !hasParts(kind)) return null
  // One that was given back is newer than the move in every part.
  const isGivenBack = oldest(heldTimes(db, libraryId, kind, id)) > moved.movedAt
  return isGivenBack ? null : { ts: moved.movedAt, deviceId: moved.movedBy }
}

/**
 * Whoever brings it back here gets another item, since under its id it goes on elsewhere. "stillHere": it
 * was edited here later. If it is deleted before the two are split, it is only in the other library.
 */
export function noteMove(
  db: DatabaseSync,
  libraryId: string,
  what: 'movedAway' | 'stillHere',
  { kind, id, leftAt }: Pick<ChangePayload, 'kind' | 'id' | 'leftAt'>,
  { ts: toldAt, deviceId }: Move,
) {
  const ts = what === 'movedAway' && leftAt ? leftAt : toldAt
  const known = recall(db, libraryId, what, [id, kind])
  // Its removal is told once more when somebody has restored it.
  if (known && known.movedAt < ts) return
  const move = { movedAt: ts, movedBy: deviceId, nextId: idOfReturned(id, ts), isFollowed: 0 }
  remember(db, libraryId, what, [id, kind], move)
}

/**
 * What hung on an item that somebody moved away is told to be gone, each by a line of its own. Here it
 * stays with the deleted item, and comes back with it.
 */
export function wentAlong(
  db: DatabaseSync,
  libraryId: string,
  row: Row,
  { deviceId }: Pick<ChangeMeta, 'deviceId'>,
): boolean {
  const ownerId = row.entity_id ?? row.prompt_id
  if (!ownerId) return false
  const kind = row.entity_type === 'block' ? 'block' : 'prompt'
  return (['movedAway', 'toSplit'] as const).some(
    (what) => recall(db, libraryId, what, [String(ownerId), kind])?.movedBy === deviceId,
  )
}

/**
 * For an item that somebody else has here, whatever was heard of it before. `isFromElsewhere`: it lay in
 * the other library until now, so it was moved back, and not edited by somebody who hadn't heard.
 */
export function noteBackHere(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  isFromElsewhere: boolean,
) {
  const { kind, id } = payload
  if (kind !== 'block' && kind !== 'prompt') return
  const move = forgetMove(db, libraryId, payload)
  if (!move) return
  if (!isFromElsewhere) noteMove(db, libraryId, 'stillHere', payload, move)
  dropOldBelongings(db, libraryId, kind, id)
}

/** Gives when it was moved, and by whom. */
export function forgetMove(
  db: DatabaseSync,
  libraryId: string,
  { kind, id, op }: Pick<ChangePayload, 'kind' | 'id' | 'op'>,
): Move | null {
  if (op === 'delete' || (kind !== 'block' && kind !== 'prompt')) return null
  const moved = recall(db, libraryId, 'movedAway', [id, kind])
  forget(db, libraryId, 'movedAway', [id, kind])
  forget(db, libraryId, 'stillHere', [id, kind])
  return moved && { ts: moved.movedAt, deviceId: moved.movedBy }
}

/**
 * The item was brought back, and so is what still hangs on it: by lines that follow. What was changed here since
 * is still to be sent.
 */
export function dropOldBelongings(
  db: DatabaseSync,
  libraryId: string,
  kind: 'block' | 'prompt',
  itemId: string,
) {
  const hash = payloadHash({ op: 'delete', via: 'app', row: {} })
  for (const [ownKind, condition] of [
    ['note', `entity_type = '${kind}' AND entity_id = ?`],
    ['expectedOutput', `entity_type = '${kind}' AND entity_id = ?`],
    ['skillFile', 'prompt_id = ?'],
  ] as const) {
    const { table } = KINDS[ownKind]
    const gone = db
      .prepare(`SELECT * FROM ${table} WHERE ${condition} AND workspace_id = ?`)
      .all(itemId, libraryId)
      .filter(({ id }) => {
        const isGone = readClock(db, libraryId, ownKind, String(id))?.rowHash === hash
        return isGone && !waitingRow(db, libraryId, ownKind, String(id))
      })
    for (const row of gone) {
      db.prepare(`DELETE FROM ${table} WHERE id = ?`).run(row.id)
      if (ownKind !== 'expectedOutput') rememberAuthor(db, libraryId, ownKind, row)
    }
    deleteAttachmentsOnCommit(
      gone.flatMap(({ attachment_path: path }) => (typeof path === 'string' ? [path] : [])),
    )
  }
}

/** The prompt that a block is embedded in, if that was moved too. */
function movedPrompt(
  db: DatabaseSync,
  libraryId: string,
  promptId: Row[string],
  hash: string,
): Row | undefined {
  const isMoved = readClock(db, libraryId, 'prompt', String(promptId))?.rowHash === hash
  const prompt = db.prepare(`
    SELECT deleted_at FROM prompts WHERE id = ? AND workspace_id = ? AND deleted_at IS NOT NULL`)
  return isMoved ? prompt.get(promptId, libraryId) : undefined
}

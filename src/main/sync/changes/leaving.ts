/**
 * Blocks and prompts that went to another library. Their lines bring no row, since their text is
 * not for this library any more: what is here moves to the deleted items, from where an owner can
 * bring it back.
 */

import type { DatabaseSync } from 'node:sqlite'
import { deleteAttachmentsOnCommit } from '../../library/attachments.ts'
import { idOfReturned } from '../../library/becomeAnother.ts'
import type { Row } from '../../storage/records.ts'
import { updateRow } from '../../storage/rows.ts'
import { type ItemClock, readClock, writeClock } from './clocks.ts'
import { rememberAuthor } from './commentAuthors.ts'
import { KINDS } from './kinds.ts'
import { hasParts, heldTimes, oldest } from './partTimes.ts'
import type { ChangeMeta, ChangePayload } from './payload.ts'
import { payloadHash } from './payloadHash.ts'

export function markLeft(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  { ts, deviceId }: ChangeMeta,
  here: Row,
) {
  const movedAt = overruledMove(db, libraryId, payload)?.ts ?? ts
  noteLeft(db, libraryId, 'left', payload, { ts: movedAt, deviceId })
  // By this hash the clocks of all that left so are known.
  const hash = payloadHash(payload)
  const isBlock = payload.kind === 'block'
  const prompt = isBlock && leftPrompt(db, libraryId, here.scoped_to_prompt_id, hash)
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
  // Only blocks that are deleted at the same time as their prompt come back with it. These may have left some
  // time before, when somebody had still edited the prompt, and have stayed with it.
  db.prepare(`
    UPDATE blocks SET deleted_at = :deletedAt
    WHERE scoped_to_prompt_id = :promptId AND workspace_id = :libraryId AND EXISTS (
      SELECT 1 FROM sync_item_clock WHERE library_id = :libraryId AND kind = 'left'
        AND item_id = blocks.id || ':block' AND ts <= coalesce(blocks.deleted_at, ts))`).run({
    deletedAt,
    promptId: payload.id,
    libraryId,
  })
}

/** When an item was moved away that is here still, or again, since somebody has edited it. */
export function overruledMove(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: Pick<ChangePayload, 'kind' | 'id'>,
): ItemClock | null {
  const moved = readClock(db, libraryId, 'overruled', `${id}:${kind}`)
  if (!moved || !hasParts(kind)) return null
  // One that was given back is newer than its leaving in every part.
  return oldest(heldTimes(db, libraryId, kind, id)) > moved.ts ? null : moved
}

/**
 * "left": whoever brings it back here gets another item, since under its id it goes on elsewhere.
 * "overruled": it was edited here later, and so is here again until whoever edited it parts the two. If
 * it is deleted before that, it is only in the other library.
 */
export function noteLeft(
  db: DatabaseSync,
  libraryId: string,
  what: 'left' | 'overruled',
  { kind, id, leftAt }: Pick<ChangePayload, 'kind' | 'id' | 'leftAt'>,
  { ts: toldAt, deviceId }: Pick<ChangeMeta, 'ts' | 'deviceId'>,
) {
  const ts = what === 'left' && leftAt ? leftAt : toldAt
  const key = `${id}:${kind}`
  const known = readClock(db, libraryId, what, key)
  // Its removal is told once more when somebody has restored it.
  if (known && known.ts < ts) return
  writeClock(db, libraryId, what, key, { ts, deviceId, seed: 0, rowHash: idOfReturned(id, ts) })
}

/**
 * What hung on an item that somebody took away is told to be gone, each by a line of its own. Here it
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
  return (['left', 'moved'] as const).some(
    (what) => readClock(db, libraryId, what, `${ownerId}:${kind}`)?.deviceId === deviceId,
  )
}

/**
 * For an item that somebody else has here, whatever was heard of it before. `isFromElsewhere`: it lay in
 * the other library until now, so it was moved back, and not edited by somebody who hadn't heard.
 */
export function takeBack(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  isFromElsewhere: boolean,
) {
  const { kind, id } = payload
  if (kind !== 'block' && kind !== 'prompt') return
  const left = forgetLeft(db, libraryId, payload)
  if (!left) return
  if (!isFromElsewhere) noteLeft(db, libraryId, 'overruled', payload, left)
  dropGone(db, libraryId, kind, id)
}

/** Gives when it had left, and by whom. */
export function forgetLeft(
  db: DatabaseSync,
  libraryId: string,
  { kind, id, op }: Pick<ChangePayload, 'kind' | 'id' | 'op'>,
): Pick<ChangeMeta, 'ts' | 'deviceId'> | null {
  if (op === 'delete' || (kind !== 'block' && kind !== 'prompt')) return null
  const forgotten = db
    .prepare(`
      DELETE FROM sync_item_clock
      WHERE library_id = ? AND kind IN ('left', 'overruled') AND item_id = ?
      RETURNING kind, ts, device_id AS deviceId`)
    .all(libraryId, `${id}:${kind}`) as { kind: string; ts: string; deviceId: string }[]
  return forgotten.find((clock) => clock.kind === 'left') ?? null
}

/** The item was brought back, and so is what still hangs on it: by lines that follow. */
function dropGone(db: DatabaseSync, libraryId: string, kind: 'block' | 'prompt', itemId: string) {
  const hash = payloadHash({ op: 'delete', via: 'app', row: {} })
  for (const [ownKind, condition] of [
    ['note', `entity_type = '${kind}' AND entity_id = ?`],
    ['expectedOutput', `entity_type = '${kind}' AND entity_id = ?`],
    ['skillFile', 'prompt_id = ?'],
  ] as const) {
    const gone = db
      .prepare(`
        DELETE FROM ${KINDS[ownKind].table} WHERE ${condition} AND workspace_id = ? AND id IN (
          SELECT item_id FROM sync_item_clock
          WHERE library_id = ? AND kind = ? AND row_hash = ?)
        RETURNING *`)
      .all(itemId, libraryId, libraryId, ownKind, hash)
    if (ownKind !== 'expectedOutput') {
      for (const row of gone) rememberAuthor(db, libraryId, ownKind, row)
    }
    deleteAttachmentsOnCommit(
      gone.flatMap(({ attachment_path: path }) => (typeof path === 'string' ? [path] : [])),
    )
  }
}

/** The prompt that a block is embedded in, if that has left too. */
function leftPrompt(
  db: DatabaseSync,
  libraryId: string,
  promptId: Row[string],
  hash: string,
): Row | undefined {
  return db
    .prepare(`
      SELECT deleted_at FROM prompts JOIN sync_item_clock AS clock
        ON clock.library_id = workspace_id AND clock.kind = 'prompt' AND clock.item_id = id
      WHERE id = ? AND workspace_id = ? AND deleted_at IS NOT NULL AND row_hash = ?`)
    .get(promptId, libraryId, hash)
}

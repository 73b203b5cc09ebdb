import { getDb } from '../../../storage/database.ts'
import { withTransaction } from '../../../storage/transactions.ts'
import { isItemKind } from '../../changes/items/kinds.ts'
import { type ItemKey, resend, waitingRow } from '../../changes/items/outbox.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { authorRole, boundaryOf } from '../../members/authority.ts'
import { findDevice } from '../../members/record.ts'
import { judgedUntil } from './lateLines.ts'

/**
 * What this computer wrote before it heard of its new role, the others don't take, and may not even
 * when the role changes back. So it waits again, as what is written from then on does: its person is
 * told, and it leaves once their role allows it.
 */
export function requeueRefused(ctx: PassContext) {
  const { libraryId } = ctx
  const db = getDb()
  const lost = refusedItems(ctx).filter(({ kind, id }) => !waitingRow(db, libraryId, kind, id))
  if (lost.length > 0) withTransaction(db, () => resend(db, libraryId, lost))
}

/** Those whose last line was written by a reader. Every pass asks, and a computer may have written very much. */
export function refusedItems(ctx: PassContext): ItemKey[] {
  const { libraryId, chain, device } = ctx
  if (!firstAsReader(ctx)) return []
  const isByReader = (seq: number) => authorRole(chain, device.deviceId, seq) === 'reader'
  const ends = judgedUntil(chain, device.deviceId)
  const linesBetween = getDb().prepare(`
    SELECT DISTINCT kind, item_id AS id FROM sync_signed
    WHERE library_id = ? AND seq > ? AND seq <= ? AND kind IS NOT NULL`)
  const items = ends.flatMap((through, at) =>
    at > 0 && isByReader(through) ? linesBetween.all(libraryId, ends[at - 1], through) : [],
  )
  const changed = items.filter(({ kind }) => isItemKind(String(kind)))
  if (changed.length === 0) return []
  return getDb()
    .prepare(`
      SELECT kind, item_id AS id, max(seq) AS seq FROM sync_signed
      WHERE library_id = ? AND item_id IN (SELECT value ->> 'id' FROM json_each(?))
      GROUP BY kind, item_id`)
    .all(libraryId, JSON.stringify(changed))
    .filter(({ kind, seq }) => isItemKind(String(kind)) && isByReader(Number(seq))) as ItemKey[]
}

/** The last line that was surely written before this person could only read; null if they always could write. */
export function firstAsReader({
  chain,
  device: { deviceId },
}: PassContext): { seq: number } | null {
  const first = chain.find((record) => findDevice(record, deviceId)?.member.role === 'reader')
  return first ? (boundaryOf(first, deviceId) ?? { seq: 0 }) : null
}

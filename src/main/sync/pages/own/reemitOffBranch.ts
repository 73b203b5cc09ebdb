import { getDb } from '../../../storage/database.ts'
import { withTransaction } from '../../../storage/transactions.ts'
import { type ItemKey, resend } from '../../changes/items/outbox.ts'
import { patchRow } from '../../folder/context.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { parsePage } from '../../format/pages.ts'
import { versionHash } from '../../format/records.ts'
import { inSlices } from '../../slices.ts'
import { listIssues } from '../../store/issues.ts'
import { isOverdue } from '../../store/patience.ts'
import { ownPage, ownPageNames } from './ownPages.ts'

/**
 * Others pass over lines that were written under a version of the member list which has been dropped.
 * What they said is sent again, once the list has settled.
 */
export async function reemitOffBranch(ctx: PassContext) {
  const { libraryId, chain, row } = ctx
  if (row.reemit !== 1 || isSettling(ctx)) return
  const db = getDb()
  const onChain = new Set(chain.map(versionHash))
  const signed = db.prepare(`
    SELECT kind, item_id AS id FROM sync_signed WHERE library_id = ? AND seq = ?`)
  const items = new Map<string, ItemKey>()
  const pause = inSlices()
  for (const page of ownPageNames(libraryId)) {
    await pause()
    for (const { h } of parsePage(ownPage(libraryId, page)!).lines) {
      if (onChain.has(h.record)) continue
      const item = signed.get(libraryId, h.seq) as ItemKey | { kind: null } | undefined
      if (item?.kind && item.kind !== 'ack') items.set(`${item.kind}:${item.id}`, item)
    }
  }
  withTransaction(db, () => {
    resend(db, libraryId, [...items.values()])
    patchRow(ctx, { reemit: 0 })
  })
}

/** Anybody can name a version that will never come: that holds up what was written for a day at most. */
function isSettling({ libraryId, now }: PassContext): boolean {
  return listIssues(libraryId).some(
    ({ code, first_seen: since }) =>
      code === 'record-waiting' && !isOverdue(libraryId, since, now()),
  )
}

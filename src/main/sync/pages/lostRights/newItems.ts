import type { DatabaseSync } from 'node:sqlite'
import { markDeleted, markPromptsDeleted } from '../../../library/itemState.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { forgetItem, remember } from '../../../storage/remembered/recall.ts'
import { inParts, type Steps } from '../../../storage/transactions.ts'
import { applyPayload } from '../../changes/arriving/apply.ts'
import { emptyDelete } from '../../changes/arriving/readPayload.ts'
import { neededBy } from '../../changes/belongings/sendAgain.ts'
import { readItemRow } from '../../changes/items/columns.ts'
import { isItemKind } from '../../changes/items/kinds.ts'
import { allItems, type ItemKey, resend } from '../../changes/items/outbox.ts'
import type { SyncedKind } from '../../changes/items/payload.ts'
import type { ListedDevice } from '../../members/record.ts'
import { isBelonging } from './countingLines.ts'
import type { LateItem } from './lateItems.ts'

type NewItem = ItemKey & { kind: SyncedKind }

/**
 * Dan made some of these items, and lost his rights before that counted: no line that counts speaks of them. Those that
 * something else is built on are sent anew, by everybody who may write; the others go. What was there by `goneUntil`
 * stays: lines that are gone may have spoken of it.
 */
export function* dropNewItems(
  db: DatabaseSync,
  libraryId: string,
  me: ListedDevice,
  items: readonly LateItem[],
  goneUntil: string | null,
): Steps<void> {
  const mayBeOld = ({ kind, id }: NewItem) =>
    goneUntil !== null && String(readItemRow(db, kind, id)?.created_at) <= goneUntil
  // Of one time, they come back together.
  const ts = new Date().toISOString()
  const left = new Map<string, NewItem>()
  for (const { kind, id, memberId } of items) {
    yield
    if (kind === 'rating' || readClock(db, libraryId, kind, id) || mayBeOld({ kind, id })) continue
    // Sent anew by Eva, now or with its item later, Dan's comment would be hers.
    const isOthers = kind === 'note' && memberId !== me.member.memberId
    if (isOthers) remove(db, libraryId, me, { kind, id }, ts)
    else left.set(id, { kind, id })
  }
  if (left.size === 0) return
  if (me.member.role !== 'reader') yield* passOnNeeded(db, libraryId, left)
  for (const item of left.values()) {
    const { kind, id } = item
    const owner = isBelonging(kind) ? neededFor(db, item).find((owner) => left.has(owner)) : null
    // With their item, they can be restored.
    if (owner) remember(db, libraryId, 'uncounted', [id, kind], { ownerId: owner })
    else remove(db, libraryId, me, item, ts)
    yield
  }
}

function remove(
  db: DatabaseSync,
  libraryId: string,
  { member: { memberId }, device: { deviceId } }: ListedDevice,
  { kind, id }: NewItem,
  ts: string,
) {
  if (readItemRow(db, kind, id)?.workspace_id !== libraryId) return
  if (kind === 'prompt') return markPromptsDeleted(db, [id], ts)
  if (kind === 'block') return markDeleted(db, 'blocks', [id], ts)
  const meta = { deviceId, memberId, selfMemberId: memberId, ownMember: true, ts }
  applyPayload(db, libraryId, emptyDelete(kind, id), meta)
  forgetItem(db, libraryId, id)
}

/** Takes them out of `left`. */
function* passOnNeeded(
  db: DatabaseSync,
  libraryId: string,
  left: Map<string, NewItem>,
): Steps<void> {
  const kept: NewItem[] = []
  const keep = (item: NewItem | undefined) => {
    if (item && left.delete(item.id)) kept.push(item)
  }
  const belongings = Map.groupBy(
    [...left.values()]
      .filter(({ kind }) => isBelonging(kind))
      .flatMap((item) => neededFor(db, item).map((owner) => ({ item, owner }))),
    ({ owner }) => owner,
  )
  const others = allItems(db, libraryId).filter(({ id }) => !left.has(id))
  yield* inParts(others, (part) => {
    for (const id of part.flatMap((item) => neededFor(db, item))) keep(left.get(id))
  })
  // The loop also visits what it adds.
  for (const item of kept) {
    for (const id of neededFor(db, item)) keep(left.get(id))
    for (const { item: belonging } of belongings.get(item.id) ?? []) keep(left.get(belonging.id))
    yield
  }
  resend(db, libraryId, kept)
}

function neededFor(db: DatabaseSync, { kind, id }: ItemKey): string[] {
  return neededBy((isItemKind(kind) && readItemRow(db, kind, id)) || {})
}

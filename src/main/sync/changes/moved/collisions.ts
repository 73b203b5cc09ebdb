/**
 * An item that moves from one library to another tells both, in any order. While this computer has
 * it in the one, the changes of the other can't be applied: they are read again once it has left.
 */

import type { DatabaseSync } from 'node:sqlite'
import type { Row } from '../../../storage/records.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { recall } from '../../../storage/remembered/recall.ts'
import { readItemRow } from '../items/columns.ts'
import { isItemKind, isVersionKind, VERSIONS } from '../items/kinds.ts'
import type { ItemKey } from '../items/outbox.ts'
import type { ChangePayload, SyncedKind } from '../items/payload.ts'

/** The items that a change can't do without. */
export function itemsOf({ kind, id, row }: ChangePayload): ItemKey[] {
  if (kind === 'rating' || kind === 'favorite') {
    return [
      { kind: 'block', id },
      { kind: 'prompt', id },
    ]
  }
  if (kind === 'version' && isVersionKind(row.item)) {
    return [{ kind: VERSIONS[row.item].itemKind, id: String(row.itemId) }]
  }
  const skill = row.prompt_id
  return kind === 'skillFile' && typeof skill === 'string'
    ? [
        { kind, id },
        { kind: 'prompt', id: skill },
      ]
    : [{ kind, id }]
}

/** The other library in which an item lies here; null when it isn't in the way. */
export function otherLibraryOf(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: ItemKey,
): string | null {
  const row = isItemKind(kind) ? readItemRow(db, kind, id) : null
  const isInTheWay =
    row !== null && row.workspace_id !== libraryId && !mayComeHere(db, kind as SyncedKind, row)
  return isInTheWay ? String(row.workspace_id) : null
}

/**
 * Whether an item that lies in one library may come into another: somebody moved it away from there,
 * or what it belongs to has gone from there. What is only deleted stays where it is, to be restored.
 */
export function mayComeHere(db: DatabaseSync, kind: SyncedKind, row: Row): boolean {
  if (kind === 'block' || kind === 'prompt') {
    const has = (what: 'movedAway' | 'stillHere') =>
      recall(db, String(row.workspace_id), what, [String(row.id), kind]) !== null
    return has('movedAway') || (row.deleted_at !== null && has('stillHere'))
  }
  const ownerId = row.entity_id ?? row.prompt_id
  if (!ownerId) return false
  const ownerKind = row.entity_type === 'block' ? 'block' : 'prompt'
  const owner = readItemRow(db, ownerKind, String(ownerId))
  if (!owner || owner.workspace_id === row.workspace_id) return false
  // Without a clock it was never there: it is still to come.
  return readClock(db, String(row.workspace_id), ownerKind, String(ownerId)) !== null
}

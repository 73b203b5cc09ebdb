/**
 * Dan moves an item to another library, with all that he has heard of. His line says how far that went: so
 * Eva's computer knows what she had written that isn't in the item where it is now.
 */

import type { DatabaseSync } from 'node:sqlite'
import { embeddedBlockIds } from '../../../library/itemState.ts'
import { thisDeviceId } from '../../../storage/device.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { recall } from '../../../storage/remembered/recall.ts'
import { KINDS } from '../items/kinds.ts'
import { waitingRow } from '../items/outbox.ts'
import { hasWordsAfter, hasWordsSince, heardTimes } from '../items/partTimes.ts'
import type { Heard } from '../items/payload.ts'

export type MovedItem = { kind: 'block' | 'prompt'; id: string }

/** For the line of an item that this computer has moved away. */
export function heardOf(db: DatabaseSync, libraryId: string, { kind, id }: MovedItem): Heard {
  return {
    changedAt: heardTimes(db, libraryId, kind, id),
    belongings: Object.fromEntries(
      belongingsOf(db, { kind, id }).map((own) => [
        own.id,
        readClock(db, libraryId, own.kind, own.id)?.ts ?? '',
      ]),
    ),
  }
}

/**
 * The ids of what this computer has written, and the mover hadn't heard of: the item itself, its comments,
 * expected outputs, files and own blocks. Lines of older versions only have the time of the move.
 */
export function unheardOf(
  db: DatabaseSync,
  libraryId: string,
  item: MovedItem & { heard?: Heard | undefined },
  movedAt: string,
): string[] {
  const { kind, id, heard } = item
  const hasWords = heard !== undefined && hasWordsSince(db, libraryId, id, heard.changedAt)
  const ownBlocks = kind === 'prompt' ? embeddedBlockIds(db, [id]) : []
  return [
    ...(hasWords ? [id] : []),
    ...changedBelongings(db, libraryId, item, (own) => {
      if (!heard) return movedAt
      return Object.hasOwn(heard.belongings, own) ? heard.belongings[own] : ''
    }),
    // They leave before their prompt, and what was written in them is noted then.
    ...ownBlocks.filter((own) => {
      const moved = recall(db, libraryId, 'toSplit', [own, 'block'])
      if (!moved) return false
      return (
        moved.unheard || hasWordsAfter(db, libraryId, { kind: 'block', id: own }, moved.movedAt)
      )
    }),
  ]
}

/** Those that this computer has added or changed since a time that `since` gives for each. */
export function changedBelongings(
  db: DatabaseSync,
  libraryId: string,
  item: MovedItem,
  since: (id: string) => string,
): string[] {
  const self = thisDeviceId(db)
  const changed = belongingsOf(db, item, libraryId).filter(({ kind, id }) => {
    const op = waitingRow(db, libraryId, kind, id)?.op
    if (op === 'upsert') return true
    const clock = readClock(db, libraryId, kind, id)
    return clock?.deviceId === self && clock.ts > since(id)
  })
  return changed.map(({ id }) => id)
}

/** In one library, or in all: what a mover left behind was known, too. */
export function belongingsOf(
  db: DatabaseSync,
  { kind, id }: MovedItem,
  libraryId: string | null = null,
) {
  const remarks = `entity_type = '${kind}' AND entity_id`
  return (
    [
      ['note', remarks],
      ['expectedOutput', remarks],
      ['skillFile', 'prompt_id'],
    ] as const
  ).flatMap(([ownKind, owner]) =>
    db
      .prepare(`
        SELECT id FROM ${KINDS[ownKind].table}
        WHERE ${owner} = :id AND (:libraryId IS NULL OR workspace_id = :libraryId)`)
      .all({ id, libraryId })
      .map((row) => ({ kind: ownKind, id: String(row.id) })),
  )
}

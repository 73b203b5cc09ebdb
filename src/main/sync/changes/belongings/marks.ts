/**
 * Stars and hearts belong to a person, not to an item. Everyone sees everyone's stars: one's own
 * stand in the item's row and go where that goes, those of the others in `item_ratings` and count in
 * the library where they were given. A heart is private, and reaches only the person's other computers.
 */

import type { DatabaseSync } from 'node:sqlite'
import { readClock } from '../../../storage/remembered/clocks.ts'
import { clockId, noteApplied, wins } from '../items/clocks.ts'
import { KINDS } from '../items/kinds.ts'
import { enqueue, waitingRow } from '../items/outbox.ts'
import type { Applied, ChangeMeta, ChangePayload } from '../items/payload.ts'

type RatedKind = 'block' | 'prompt'
type RatedItem = { kind: RatedKind; libraryId: string; rating: number | null; favorite: number }

export function captureRating(
  db: DatabaseSync,
  libraryId: string,
  id: string,
): ChangePayload | null {
  const item = findRated(db, libraryId, id)
  if (item?.libraryId !== libraryId) return null
  return markPayload('rating', id, { value: item.rating })
}

/** A seed only says what is marked: where nothing is known of an item, it has no mark anyway. */
export function captureFavorite(
  db: DatabaseSync,
  libraryId: string,
  id: string,
  isSeed: boolean,
): ChangePayload | null {
  const item = findRated(db, libraryId, id)
  if (item?.libraryId !== libraryId) return null
  const value = item.favorite !== 0
  if (!isSeed) return markPayload('favorite', id, { value })
  return value ? markPayload('favorite', id, { value, seed: true }) : null
}

function markPayload(
  kind: 'rating' | 'favorite',
  id: string,
  row: ChangePayload['row'],
): ChangePayload {
  return { kind, op: 'upsert', id, row, via: 'app', aiAssist: null }
}

export function applyRating(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  meta: ChangeMeta,
): Applied {
  if (!wins(db, libraryId, payload, meta)) return 'outranked'
  const item = findRated(db, libraryId, payload.id)
  if (item && item.libraryId !== libraryId && meta.ownMember) return 'collision'
  const rating = payload.row.value as number | null
  if (!item) keepEarlyRating(db, libraryId, payload.id, meta, rating)
  else writeRating(db, libraryId, { ...item, id: payload.id }, meta, rating)
  noteApplied(db, libraryId, payload, meta)
  return 'applied'
}

export function applyFavorite(
  db: DatabaseSync,
  libraryId: string,
  payload: ChangePayload,
  meta: ChangeMeta,
): Applied {
  if (!meta.ownMember) return 'skipped'
  const seed = payload.row.seed ? 1 : 0
  if (!wins(db, libraryId, payload, meta, seed)) return 'outranked'
  const item = findRated(db, libraryId, payload.id)
  if (item && item.libraryId !== libraryId) return 'collision'
  const favorite = Number(payload.row.value)
  if (item) {
    db.prepare(`UPDATE ${KINDS[item.kind].table} SET favorite = ? WHERE id = ?`).run(
      favorite,
      payload.id,
    )
  } else {
    db.prepare('INSERT OR REPLACE INTO sync_early_favorites VALUES (?, ?, ?, ?)').run(
      libraryId,
      payload.id,
      favorite,
      meta.ts,
    )
  }
  noteApplied(db, libraryId, payload, meta, { seed })
  return 'applied'
}

/** For a block or prompt that has just come into the library: the marks that arrived before it. */
export function placeEarlyMarks(
  db: DatabaseSync,
  libraryId: string,
  kind: RatedKind,
  id: string,
  selfMemberId: string,
) {
  const ratings = db
    .prepare(`
      DELETE FROM sync_early_ratings WHERE library_id = ? AND entity_id = ?
      RETURNING member_id AS memberId, rating, ts`)
    .all(libraryId, id) as { memberId: string; rating: number; ts: string }[]
  for (const { memberId, rating, ts } of ratings) {
    writeRating(db, libraryId, { kind, id }, { memberId, selfMemberId, ts }, rating)
  }
  const mark = db
    .prepare(`
      DELETE FROM sync_early_favorites WHERE library_id = ? AND entity_id = ? RETURNING favorite`)
    .get(libraryId, id)
  if (mark) {
    db.prepare(`UPDATE ${KINDS[kind].table} SET favorite = ? WHERE id = ?`).run(mark.favorite, id)
  }
}

/** An item that is still to come into the library stays in another one too, and one's stars stand on both. */
export function keepOwnRating(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: { kind: RatedKind; id: string },
  { selfMemberId, ts }: Pick<ChangeMeta, 'selfMemberId' | 'ts'>,
) {
  const item = db.prepare(`SELECT rating FROM ${KINDS[kind].table} WHERE id = ?`).get(id)
  if (!item || item.rating === null) return
  keepEarlyRating(db, libraryId, id, { memberId: selfMemberId, ts }, Number(item.rating))
}

/** For an item that has come into the library with another rating than others there have heard of. */
export function enqueueFirstRating(
  db: DatabaseSync,
  libraryId: string,
  kind: RatedKind,
  id: string,
  selfMemberId: string,
) {
  const item = db.prepare(`SELECT rating FROM ${KINDS[kind].table} WHERE id = ?`).get(id)
  const isKnown = readClock(db, libraryId, 'rating', clockId('rating', id, selfMemberId)) !== null
  if (!item || (item.rating === null && !isKnown) || waitingRow(db, libraryId, 'rating', id)) return
  enqueue(db, libraryId, 'rating', id, isKnown ? 'resend' : 'upsert')
}

/**
 * In whatever library the item is. One that is deleted in another library may yet come into this one,
 * and counts as none.
 */
function findRated(db: DatabaseSync, libraryId: string, id: string): RatedItem | null {
  let elsewhere: RatedItem | null = null
  for (const kind of ['block', 'prompt'] as const) {
    const row = db
      .prepare(`
        SELECT workspace_id, deleted_at, rating, favorite FROM ${KINDS[kind].table} WHERE id = ?`)
      .get(id)
    if (!row) continue
    const item = {
      kind,
      libraryId: String(row.workspace_id),
      rating: row.rating as number | null,
      favorite: Number(row.favorite),
    }
    if (item.libraryId === libraryId) return item
    if (row.deleted_at === null) elsewhere = item
  }
  return elsewhere
}

function writeRating(
  db: DatabaseSync,
  libraryId: string,
  { kind, id }: { kind: RatedKind; id: string },
  { memberId, selfMemberId, ts }: Pick<ChangeMeta, 'memberId' | 'selfMemberId' | 'ts'>,
  rating: number | null,
) {
  if (memberId === selfMemberId) {
    db.prepare(`UPDATE ${KINDS[kind].table} SET rating = ? WHERE id = ?`).run(rating, id)
  } else if (rating === null) {
    db.prepare(`
      DELETE FROM item_ratings WHERE entity_type = ? AND entity_id = ? AND member_id = ?`).run(
      kind,
      id,
      memberId,
    )
  } else {
    db.prepare(`
      INSERT OR REPLACE INTO item_ratings
        (library_id, entity_type, entity_id, member_id, rating, updated_at)
      VALUES (?, ?, ?, ?, ?, ?)`).run(libraryId, kind, id, memberId, rating, ts)
  }
}

function keepEarlyRating(
  db: DatabaseSync,
  libraryId: string,
  id: string,
  { memberId, ts }: Pick<ChangeMeta, 'memberId' | 'ts'>,
  rating: number | null,
) {
  if (rating === null) {
    db.prepare(`
      DELETE FROM sync_early_ratings WHERE library_id = ? AND entity_id = ? AND member_id = ?`).run(
      libraryId,
      id,
      memberId,
    )
  } else {
    db.prepare('INSERT OR REPLACE INTO sync_early_ratings VALUES (?, ?, ?, ?, ?)').run(
      libraryId,
      id,
      memberId,
      rating,
      ts,
    )
  }
}

/**
 * What waits to be written. A row says which item changed, not how: the writer takes each item as
 * it is by then, so that of several rows only the last counts.
 */

import type { DatabaseSync } from 'node:sqlite'
import { isPlainObject } from '../../../../shared/isPlainObject.ts'
import { parseJson } from '../../../../shared/json/parseJson.ts'
import { readNullable } from '../../../storage/encryption.ts'
import {
  haveToldAgain,
  itemsNoLongerHere,
  knownSettings,
  lastChangedOn,
} from '../../../storage/remembered/clocks.ts'
import { isItemKind, KINDS, type Kind } from './kinds.ts'
import type { OutboxRow, PayloadKind, SyncedKind } from './payload.ts'
import { payloadHash } from './payloadHash.ts'

export function enqueue(
  db: DatabaseSync,
  libraryId: string,
  kind: PayloadKind,
  itemId: string,
  op: OutboxRow['op'],
) {
  db.prepare(`
    INSERT INTO sync_outbox (library_id, kind, item_id, op, created_at)
    VALUES (?, ?, ?, ?, ?)`).run(libraryId, kind, itemId, op, new Date().toISOString())
}

export type ItemKey = { kind: PayloadKind; id: string }

/** Everything that a library holds, in the order in which others can use it. */
export function allItems(db: DatabaseSync, libraryId: string): ItemKey[] {
  const idsOf = (table: string, condition = 'TRUE') =>
    db
      .prepare(`
        SELECT id FROM ${table} WHERE workspace_id = ? AND ${condition} ORDER BY created_at, id`)
      .all(libraryId)
      .map((row) => String(row.id))
  const kinds = ['folder', 'variable', 'block', 'prompt', 'skillFile', 'note', 'expectedOutput']
  return kinds.filter(isItemKind).flatMap((kind) => {
    const { table } = KINDS[kind]
    const isRated = kind === 'block' || kind === 'prompt'
    const rated = isRated ? idsOf(table, 'rating IS NOT NULL') : []
    return [
      ...idsOf(table).map((id): ItemKey => ({ kind, id })),
      ...rated.map((id): ItemKey => ({ kind: 'rating', id })),
    ]
  })
}

type NewRow = ItemKey & Pick<OutboxRow, 'op'>

/** For the first time in a folder. What is unchanged since it was last written there stays out. */
export function enqueueEverything(db: DatabaseSync, libraryId: string) {
  enqueueNew(db, libraryId, everythingToSend(db, libraryId))
}

/** Rows for all that a library holds, and for what it holds no more. */
export function everythingToSend(db: DatabaseSync, libraryId: string): NewRow[] {
  return [
    ...allItems(db, libraryId).map((item) => ({ ...item, op: 'resend' as const })),
    ...goneItems(db, libraryId).map((item) => ({ ...item, op: 'resend-delete' as const })),
  ]
}

/** For a folder that may have lost what was written. */
export function resendEverything(db: DatabaseSync, libraryId: string) {
  const settings = knownSettings(db, libraryId).map((id): ItemKey => ({ kind: 'preference', id }))
  resend(db, libraryId, [...allItems(db, libraryId), ...goneItems(db, libraryId), ...settings])
}

/** Has items written again as they are, or that they are gone. */
export function resend(db: DatabaseSync, libraryId: string, items: readonly ItemKey[]) {
  const ids = items.map(({ id }) => id)
  const gone = new Set(goneItems(db, libraryId, ids).map(keyOf))
  for (const item of items) haveToldAgain(db, libraryId, item)
  const rows = items.map((item) => ({
    ...item,
    op: gone.has(keyOf(item)) ? ('resend-delete' as const) : ('resend' as const),
  }))
  enqueueNew(db, libraryId, rows)
}

/**
 * For what was last changed on computers from which the others can't take it. What has no hash was queued
 * already, or has gone with the item that it belonged to.
 */
export function resendFor(
  db: DatabaseSync,
  libraryId: string,
  isGone: (deviceId: string) => boolean,
) {
  const items = lastChangedOn(db, libraryId, isGone)
  if (items.length > 0) resend(db, libraryId, items)
}

/** Those of which nothing waits yet: an edit that does keeps its place and its time. */
export function enqueueNew(db: DatabaseSync, libraryId: string, rows: readonly NewRow[]) {
  db.prepare(`
    INSERT INTO sync_outbox (library_id, kind, item_id, op, created_at)
    SELECT :libraryId, item.value ->> 'kind', item.value ->> 'id', item.value ->> 'op', :now
    FROM json_each(:rows) AS item
    WHERE NOT EXISTS (
      SELECT 1 FROM sync_outbox WHERE library_id = :libraryId
        AND kind = item.value ->> 'kind' AND item_id = item.value ->> 'id')
    ORDER BY item.key`).run({
    libraryId,
    rows: JSON.stringify(rows),
    now: new Date().toISOString(),
  })
}

/**
 * The items that had a change once, and that the library no longer holds. What went for good with a
 * deleted block or prompt was never deleted itself: elsewhere, that may have been restored. `ids`: only of those.
 */
function goneItems(db: DatabaseSync, libraryId: string, ids?: readonly string[]): ItemKey[] {
  const deletion = payloadHash({ op: 'delete', via: 'app', row: {} })
  return (Object.keys(KINDS) as SyncedKind[]).flatMap((kind) => {
    const { tombstone }: Kind = KINDS[kind]
    const rowHash = tombstone ? null : deletion
    const gone = itemsNoLongerHere(db, libraryId, kind, { rowHash, among: ids })
    return gone.map((id) => ({ kind, id }))
  })
}

/** The row that counts for one item; null when none waits. */
export function waitingRow(
  db: DatabaseSync,
  libraryId: string,
  kind: PayloadKind,
  itemId: string,
): OutboxRow | null {
  const row = db
    .prepare(`
      SELECT * FROM sync_outbox WHERE library_id = ? AND kind = ? AND item_id = ?
      ORDER BY id DESC LIMIT 1`)
    .get(libraryId, kind, itemId)
  return (row as OutboxRow | undefined) ?? null
}

/** How many items wait. */
export function waitingCount(db: DatabaseSync, libraryId: string): number {
  const row = db
    .prepare(`
      SELECT count(*) AS items FROM (
        SELECT DISTINCT kind, item_id FROM sync_outbox WHERE library_id = ?)`)
    .get(libraryId)
  return Number(row?.items)
}

/** A longer chain of folders is a loop, or as good as one. */
const MAX_DEPTH = 64
const ROWS_AT_ONCE = 200

/**
 * What waits, so that what a reader needs for an item comes before it, and acknowledgements before
 * all. Everything is looked up only when its turn comes: there may be very much of it, and rows may
 * leave and come meanwhile.
 */
export function* orderForReaders(db: DatabaseSync, libraryId: string): Generator<OutboxRow> {
  const placed = new Set<string>()
  function* place({ kind, id }: ItemKey, depth: number): Generator<OutboxRow> {
    const key = `${kind}:${id}`
    if (placed.has(key) || !waitingRow(db, libraryId, kind, id)) return
    placed.add(key)
    if (depth < MAX_DEPTH) {
      for (const needed of neededFirst(db, { kind, id })) yield* place(needed, depth + 1)
    }
    const row = waitingRow(db, libraryId, kind, id)
    if (row) yield row
  }

  const acks = db.prepare(`
    SELECT item_id AS id FROM sync_outbox WHERE library_id = ? AND kind = 'ack' ORDER BY sync_outbox.id`)
  for (const { id } of acks.all(libraryId)) yield* place({ kind: 'ack', id: String(id) }, 0)
  const next = db.prepare(`
    SELECT * FROM sync_outbox WHERE library_id = ? AND id > ? ORDER BY id LIMIT ${ROWS_AT_ONCE}`)
  for (let last = 0; ; ) {
    const rows = next.all(libraryId, last) as OutboxRow[]
    if (rows.length === 0) return
    last = rows.at(-1)!.id
    for (const { id: rowId, kind, item_id: id } of rows) {
      // Of several rows of one item, the last counts, at its own place.
      const isLast = waitingRow(db, libraryId, kind, id)?.id === rowId
      if (isLast) yield* place({ kind, id }, 0)
    }
  }
}

function neededFirst(db: DatabaseSync, { kind, id }: ItemKey): ItemKey[] {
  const nameIn = (table: string, column: string) =>
    db.prepare(`SELECT ${column} AS name FROM ${table} WHERE id = ?`).get(id)?.name ?? null
  const keys = (needed: PayloadKind, ...ids: unknown[]) =>
    ids.filter((name) => name !== null).map((name) => ({ kind: needed, id: String(name) }))
  switch (kind) {
    case 'version':
      return neededByVersion(db, id)
    case 'skillFile':
      return keys(
        'prompt',
        nameIn('prompt_files', 'prompt_id'),
        nameIn('prompt_files', 'linked_prompt_id'),
      )
    case 'folder':
      return keys('folder', nameIn('folders', 'parent_id'))
    case 'block':
    case 'prompt':
      return keys('folder', nameIn(KINDS[kind].table, 'folder_id'))
    default:
      return []
  }
}

function neededByVersion(db: DatabaseSync, id: string): ItemKey[] {
  const block = db.prepare('SELECT block_id FROM block_versions WHERE id = ?').get(id)
  if (block) return [{ kind: 'block', id: String(block.block_id) }]
  const file = db.prepare('SELECT prompt_id FROM prompt_file_versions WHERE id = ?').get(id)
  if (file) return [{ kind: 'prompt', id: String(file.prompt_id) }]
  const version = db.prepare('SELECT prompt_id, files FROM prompt_versions WHERE id = ?').get(id)
  if (!version) return []
  const text = readNullable(version.files as string | null)
  const files = typeof text === 'string' ? parseJson(text) : null
  const versions = (Array.isArray(files) ? files : []).flatMap((entry: unknown): ItemKey[] =>
    isPlainObject(entry) && typeof entry.versionId === 'string'
      ? [{ kind: 'version', id: entry.versionId }]
      : [],
  )
  return [{ kind: 'prompt', id: String(version.prompt_id) }, ...versions]
}

function keyOf({ kind, id }: ItemKey): string {
  return `${kind}:${id}`
}

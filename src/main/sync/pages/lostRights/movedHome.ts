/**
 * Dan may only read from now on. Before he hears of that, he moves a prompt of the team to his own library. The team
 * keeps its prompt. What is in Dan's library goes on as another one, and his computer reads the team's again.
 */

import type { DatabaseSync } from 'node:sqlite'
import { becomeAnother } from '../../../library/becomeAnother.ts'
import { getDb } from '../../../storage/database.ts'
import { readClock } from '../../../storage/remembered/clocks.ts'
import type { PartTime } from '../../../storage/remembered/partTimes.ts'
import { forgetItem } from '../../../storage/remembered/recall.ts'
import { deleteSetting, readSetting, writeSetting } from '../../../storage/settingRows.ts'
import { withTransaction } from '../../../storage/transactions.ts'
import { readItemRow } from '../../changes/items/columns.ts'
import { isItemKind } from '../../changes/items/kinds.ts'
import { allItems, enqueue, type ItemKey, resend } from '../../changes/items/outbox.ts'
import { heldTimes } from '../../changes/items/partTimes.ts'
import type { MovedItem } from '../../changes/moved/unheard.ts'
import type { PassContext } from '../../folder/passContext.ts'
import type { ListedFile } from '../../host.ts'
import { authorRole } from '../../members/authority.ts'
import { letOthersIn } from '../../slices.ts'
import { applyLine, applySlice } from '../others/applyLine.ts'
import type { ListView } from '../others/listView.ts'
import { countingLines, lookOf } from './countingLines.ts'
import { firstAsReader, refusedItems } from './requeueRefused.ts'

/** What the library has to get back. Of the first ones, `begun` in number, it has what could be had. */
type Awaited = { ids: readonly string[]; begun?: number }

/** By library, when not all could be had: how its folder looked. */
const triedWith = new Map<string, string>()

/** `files` are all of the folder's. */
export async function bringBackMoved(
  ctx: PassContext,
  view: ListView,
  files: readonly ListedFile[],
) {
  const { libraryId } = ctx
  const setting = awaitedSetting(libraryId)
  if (view.me.member.role === 'reader') {
    const moved = itemsMovedHome(ctx)
    // Most passes find none, and a write would hold up a long one of somebody else.
    if (moved.length > 0) {
      withTransaction(getDb(), () => {
        for (const id of moved) takeBackMove(getDb(), libraryId, id)
        awaitBack(libraryId, moved)
      })
    }
  } else sendBroughtBack(ctx)
  const awaited = awaitedOf(libraryId)
  if (awaited.ids.length === 0) return
  const look = lookOf(ctx, files)
  if (awaited.begun === awaited.ids.length && triedWith.get(libraryId) === look) return
  const ids = new Set(awaited.ids)
  const { lines, isWhole } = await countingLines(ctx, view, files, ({ id }) => ids.has(id))
  const isSame = () => awaitedOf(libraryId).ids.length === awaited.ids.length
  // The pass of another library may have added some, or this one was taken off this computer.
  if (!isSame()) return
  const added = awaited.ids.slice(awaited.begun ?? 0)
  withTransaction(getDb(), () => {
    for (const id of added) giveMovedOtherId(getDb(), libraryId, id)
    for (const id of added) forgetItem(getDb(), libraryId, id)
    writeSetting(setting, { ...awaited, begun: awaited.ids.length } satisfies Awaited)
  })
  let next = 0
  const step = () => {
    const change = lines[next++]
    if (change) applyLine(ctx, view, change.author, change.line, change.payload)
    return next < lines.length
  }
  while (applySlice(ctx, step)) await letOthersIn()
  if (isWhole && isSame()) deleteSetting(setting)
  else triedWith.set(libraryId, look)
}

const awaitedSetting = (libraryId: string) => `internal:takenHome:${libraryId}`

function awaitedOf(libraryId: string): Awaited {
  return (readSetting(awaitedSetting(libraryId)) as Awaited | null) ?? { ids: [] }
}

/** In the next pass. */
export function awaitBack(libraryId: string, ids: readonly string[]) {
  const awaited = awaitedOf(libraryId)
  writeSetting(awaitedSetting(libraryId), { ...awaited, ids: [...awaited.ids, ...ids] })
}

/** The ids of all that the library has to get back. */
function itemsMovedHome(ctx: PassContext): string[] {
  const { libraryId } = ctx
  const db = getDb()
  const waiting = db
    .prepare(`
      SELECT DISTINCT kind, item_id AS id FROM sync_outbox WHERE library_id = ? AND op = 'delete'`)
    .all(libraryId) as ItemKey[]
  const moved = [...waiting, ...refusedItems(ctx)].filter(({ kind, id }) => {
    const row = isItemKind(kind) ? readItemRow(db, kind, id) : null
    const isElsewhere = row !== null && row.workspace_id !== libraryId
    return isElsewhere && readClock(db, libraryId, kind, id)
  })
  return moved.map(({ id }) => id)
}

/** As if this computer had said nothing that would have to be said again. Its lines go on without a kind. */
function takeBackMove(db: DatabaseSync, libraryId: string, id: string) {
  db.prepare('DELETE FROM sync_outbox WHERE library_id = ? AND item_id = ?').run(libraryId, id)
  db.prepare('UPDATE sync_signed SET kind = NULL WHERE library_id = ? AND item_id = ?').run(
    libraryId,
    id,
  )
}

/** What was moved out of this library goes on as another item. Each of the person's computers gives it the same id. */
export function giveMovedOtherId(db: DatabaseSync, libraryId: string, id: string) {
  for (const kind of ['prompt', 'block'] as const) {
    const row = readItemRow(db, kind, id)
    // What belongs to an item goes with it.
    if (!row || row.workspace_id === libraryId || row.scoped_to_prompt_id) continue
    const place = String(row.workspace_id)
    const movedAt = cameTo(db, place, { kind, id }).ts || new Date().toISOString()
    becomeAnother(db, place, kind, id, movedAt, 'resend')
  }
}

/** When an item came to a library, and by whom. */
export function cameTo(db: DatabaseSync, libraryId: string, { kind, id }: MovedItem): PartTime {
  return [...heldTimes(db, libraryId, kind, id).values()].reduce((a, b) => (b.ts < a.ts ? b : a))
}

/**
 * The role may allow again what the others haven't read yet: then they do take the item for gone. What this
 * computer got back is a newer change.
 */
function sendBroughtBack(ctx: PassContext) {
  const { libraryId, chain, device } = ctx
  const first = firstAsReader(ctx)
  if (!first) return
  const db = getDb()
  const moved = db
    .prepare(`
      SELECT item_id AS id, max(seq) AS seq FROM sync_signed
      WHERE library_id = ? AND seq > ? AND kind IS NULL AND item_id IS NOT NULL GROUP BY item_id`)
    .all(libraryId, first.seq)
    .filter(({ seq }) => authorRole(chain, device.deviceId, Number(seq)) !== 'reader')
  if (moved.length === 0) return
  const ids = new Set(moved.map(({ id }) => String(id)))
  const items = allItems(db, libraryId).filter(({ id }) => ids.has(id))
  withTransaction(db, () => {
    for (const { kind, id } of items) enqueue(db, libraryId, kind, id, 'upsert')
    resend(db, libraryId, items)
    const forget = db.prepare(`
      UPDATE sync_signed SET item_id = NULL WHERE library_id = ? AND item_id = ? AND kind IS NULL`)
    for (const id of ids) forget.run(libraryId, id)
  })
}

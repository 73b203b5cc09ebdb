/**
 * Who takes an item to another library before hearing that they may only read here moves nothing: the team
 * keeps its item. What was taken goes on there as another one, and the team's is read again.
 */

import type { DatabaseSync } from 'node:sqlite'
import { becomeAnother } from '../../library/becomeAnother.ts'
import { getDb } from '../../storage/database.ts'
import type { Row } from '../../storage/records.ts'
import { deleteSetting, readSetting, writeSetting } from '../../storage/settingRows.ts'
import { withTransaction } from '../../storage/transactions.ts'
import { readClock } from '../changes/clocks.ts'
import { readItemRow } from '../changes/columns.ts'
import { isItemKind } from '../changes/kinds.ts'
import type { ItemKey } from '../changes/outbox.ts'
import type { ChangePayload } from '../changes/payload.ts'
import type { PassContext } from '../folder/passContext.ts'
import { parsePage } from '../format/pages.ts'
import type { ListedFile } from '../host.ts'
import { letOthersIn } from '../slices.ts'
import { applyLine, applySlice, readAllowed } from './applyLine.ts'
import { catchUp } from './catchUp.ts'
import { authorOf, type ListView } from './listView.ts'
import { ownPage, ownPageNames } from './ownPages.ts'
import { refusedItems } from './requeueRefused.ts'

/** `files` are all of the folder's. */
export async function bringBackTaken(
  ctx: PassContext,
  view: ListView,
  files: readonly ListedFile[],
) {
  const { libraryId } = ctx
  const setting = `internal:takenHome:${libraryId}`
  if (view.me.member.role === 'reader') {
    const taken = takenItems(ctx)
    // Most passes find none, and a write would hold up a long one of somebody else.
    if (taken.size > 0) {
      withTransaction(getDb(), () => {
        partTaken(libraryId, taken)
        writeSetting(setting, [...idsIn(setting), ...taken.keys()])
      })
    }
  }
  const ids = idsIn(setting)
  if (ids.size === 0) return
  const isWanted = ({ id }: ChangePayload) => ids.has(id)
  await readOwnAgain(ctx, view, isWanted)
  await catchUp(ctx, view, files, isWanted)
  deleteSetting(setting)
}

function idsIn(setting: string): Set<string> {
  const ids = readSetting(setting)
  return new Set(Array.isArray(ids) ? ids.map(String) : [])
}

type TakenItem = { kind: ItemKey['kind']; row: Row }

/** By its id, all that the library has to get back. */
function takenItems(ctx: PassContext): Map<string, TakenItem> {
  const { libraryId } = ctx
  const db = getDb()
  const waiting = db
    .prepare(`
      SELECT DISTINCT kind, item_id AS id FROM sync_outbox WHERE library_id = ? AND op = 'delete'`)
    .all(libraryId) as ItemKey[]
  const taken = new Map<string, TakenItem>()
  for (const { kind, id } of [...waiting, ...refusedItems(ctx)]) {
    const row = isItemKind(kind) ? readItemRow(db, kind, id) : null
    const isElsewhere = row !== null && row.workspace_id !== libraryId
    if (isElsewhere && readClock(db, libraryId, kind, id)) taken.set(id, { kind, row })
  }
  return taken
}

function partTaken(libraryId: string, taken: ReadonlyMap<string, TakenItem>) {
  const db = getDb()
  const now = new Date().toISOString()
  for (const [id, { kind, row }] of taken) {
    // What belongs to an item goes with it.
    const isWhole = kind === 'prompt' || (kind === 'block' && row.scoped_to_prompt_id === null)
    if (isWhole) becomeAnother(db, String(row.workspace_id), kind, id, now)
  }
  for (const id of taken.keys()) forget(db, libraryId, id)
}

/** As if this computer had never heard of it, nor said anything that would have to be said again. */
function forget(db: DatabaseSync, libraryId: string, id: string) {
  db.prepare('DELETE FROM sync_outbox WHERE library_id = ? AND item_id = ?').run(libraryId, id)
  db.prepare('UPDATE sync_signed SET kind = NULL WHERE library_id = ? AND item_id = ?').run(
    libraryId,
    id,
  )
  db.prepare(`
    DELETE FROM sync_item_clock WHERE library_id = :libraryId
      AND (item_id = :id OR item_id >= :id || ':' AND item_id < :id || ';')`).run({ libraryId, id })
}

async function readOwnAgain(
  ctx: PassContext,
  view: ListView,
  isWanted: (payload: ChangePayload) => boolean,
) {
  const author = authorOf(view, ctx.device.deviceId)!
  for (const page of ownPageNames(ctx.libraryId)) {
    const { lines } = parsePage(ownPage(ctx.libraryId, page)!)
    let next = 0
    const step = () => {
      const payload = readAllowed(ctx, view, lines[next])
      if (typeof payload === 'object' && isWanted(payload)) {
        applyLine(ctx, view, author, lines[next], payload)
      }
      return ++next < lines.length
    }
    while (applySlice(ctx, step)) await letOthersIn()
  }
}

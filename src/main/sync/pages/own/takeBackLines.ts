/**
 * For a computer that joins a library again. The others have read its lines, and wait for the one
 * after the last: so it takes them back from its own pages in the folder before it writes anything.
 * What they say has to be applied as well, since nobody else sends it.
 */

import { getDb } from '../../../storage/database.ts'
import { syncedBefore } from '../../../storage/syncedBefore.ts'
import { withTransaction } from '../../../storage/transactions.ts'
import { enqueueEverything } from '../../changes/items/outbox.ts'
import { patchRow } from '../../folder/context.ts'
import type { PassContext, PassNotes } from '../../folder/passContext.ts'
import { stopAsCopy } from '../../folder/stopAsCopy.ts'
import { PAGE_FILE_RE } from '../../format/layout.ts'
import {
  type ChangeLine,
  isPageHeader,
  type PageHeader,
  pageHeader,
  pageRows,
  serializePage,
} from '../../format/pages.ts'
import type { ListedFile } from '../../host.ts'
import { boundaryOf } from '../../members/authority.ts'
import { letOthersIn } from '../../slices.ts'
import { clearIssue, listIssues, raiseIssue } from '../../store/issues.ts'
import { isOverdue } from '../../store/patience.ts'
import { SYNC_MESSAGES } from '../../texts/messages.ts'
import { applyLine, applySlice, readAllowed, readLine } from '../others/applyLine.ts'
import { type Author, authorOf, type ListView } from '../others/listView.ts'
import { type IndexedLine, indexPages, type PageBytes } from '../others/pageIndex.ts'
import { pinnedSegment } from '../others/pinnedChain.ts'
import { saveOwnPage } from './ownPages.ts'

/** `files` are all of the folder's. False while some of its lines haven't arrived. */
export async function takeBackLines(
  ctx: PassContext,
  view: ListView,
  files: readonly ListedFile[],
  notes: PassNotes,
): Promise<boolean> {
  const { device, syncId, row } = ctx
  if (row.seq > 0 || row.stopped === 'clone') return true
  const own = files.filter(({ path }) => PAGE_FILE_RE.exec(path)?.[1] === device.deviceId)
  const before = syncedBefore(syncId)
  const noted = before?.deviceId === device.deviceId ? before.seq : 0
  const through = Math.max(noted, boundaryOf(view.head, device.deviceId)?.seq ?? 0)
  if (own.length === 0 && through === 0) return true

  const { pages, bytes } = await indexPages(ctx, view.me.device, own, notes)
  const lines = Map.groupBy(
    pages.flatMap((page) => page.lines),
    ({ seq }) => seq,
  )
  const last = lines.get(lines.keys().reduce((a, b) => Math.max(a, b), 0))?.[0]
  if (!last && through === 0) return true
  const chain = last && last.seq >= through ? pinnedSegment(lines, 1, last) : 'gap'
  // The check of its own pages then finds that its keys are in use twice.
  if (chain === 'fork') return true
  const inOrder = chain === 'gap' ? [] : [...chain.values()].reverse()
  const taken = inOrder.length > 0 && (await takeLines(ctx, view, inOrder, bytes))
  if (!taken) return noteWaiting(ctx, view)
  clearIssue(ctx.libraryId, 'gap', device.deviceId)
  return true
}

/** All or nothing: the last transaction makes them this computer's own. */
async function takeLines(
  ctx: PassContext,
  view: ListView,
  lines: readonly IndexedLine[],
  bytes: PageBytes,
): Promise<boolean> {
  const { libraryId, device } = ctx
  const db = getDb()
  for (const table of ['sync_signed', 'sync_own_pages']) {
    db.prepare(`DELETE FROM ${table} WHERE library_id = ?`).run(libraryId)
  }
  const author = authorOf(view, device.deviceId)!
  const sign = db.prepare(`
    INSERT INTO sync_signed (library_id, seq, s, prev, page, kind, item_id)
    VALUES (?, ?, ?, ?, ?, ?, ?)`)
  for (const [path, ofPage] of Map.groupBy(lines, (line) => line.path)) {
    if (!(await bytes.load(path))) return false
    const page = PAGE_FILE_RE.exec(path)![2]
    const taken: ChangeLine[] = []
    const step = () => {
      const line = bytes.lineAt(ofPage[taken.length])!
      const { seq, prev } = line.h
      const payload = applyOwn(ctx, view, author, line)
      sign.run(libraryId, seq, line.s, prev, page, payload?.kind ?? null, payload?.id ?? null)
      taken.push(line)
      return taken.length < ofPage.length
    }
    while (applySlice(ctx, step)) await letOthersIn()
    const ownPage = serializePage(headerOf(ctx, page, bytes.page(path)!, taken[0]), taken)
    saveOwnPage(db, libraryId, device.deviceId, page, ownPage)
  }
  const last = lines.at(-1)!
  withTransaction(db, () => {
    // What was changed here in between, when it had no folder.
    enqueueEverything(db, libraryId)
    const page = PAGE_FILE_RE.exec(last.path)![2]
    patchRow(ctx, { seq: last.seq, prev_hash: last.hash, page })
  })
  return true
}

/** As it stands there: then the page is as it was, and needn't be written again. */
function headerOf(
  { syncId, device }: PassContext,
  page: string,
  bytes: Uint8Array,
  { h }: ChangeLine,
): PageHeader {
  const first = pageRows(bytes).next().value?.value
  if (isPageHeader(first)) return first
  const { deviceId } = device
  return pageHeader({ libraryId: syncId, deviceId, page, openedAt: h.ts, firstSeq: h.seq })
}

function applyOwn(ctx: PassContext, view: ListView, author: Author, line: ChangeLine) {
  const payload = readLine(ctx, line)
  if (typeof payload === 'string') return null
  const { standing, forkEpoch } = view.standing(line.h.record)
  const counts = standing === 'chain' || line.h.epoch <= forkEpoch
  const allowed = counts ? readAllowed(ctx, view, line) : 'cut off'
  if (typeof allowed === 'object') applyLine(ctx, view, author, line, allowed)
  return payload
}

/** Pages that don't come back within a day never will: then only new keys let it write again. */
function noteWaiting(ctx: PassContext, { pcs }: ListView): false {
  const { libraryId, device, now } = ctx
  const message = SYNC_MESSAGES.waitingForChanges({ pc: pcs.label(device.deviceId) })
  raiseIssue(libraryId, 'gap', device.deviceId, message)
  const issue = listIssues(libraryId).find(
    ({ code, key }) => code === 'gap' && key === device.deviceId,
  )!
  // This computer cleared them away itself, on a deletion that didn't count in the end.
  const areGone = getDb()
    .prepare('SELECT 1 FROM deleted_libraries WHERE library_id = ?')
    .get(libraryId)
  if (!areGone && !isOverdue(libraryId, issue.first_seen, now())) return false
  clearIssue(libraryId, 'gap', device.deviceId)
  stopAsCopy(ctx)
  return false
}

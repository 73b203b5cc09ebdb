/** Turns what waits here into lines for the others. Lines are committed before their page leaves. */

import type { LibraryRole } from '../../../../shared/items.ts'
import { getDb } from '../../../storage/database.ts'
import { withTransaction } from '../../../storage/transactions.ts'
import { authorizedOp } from '../../changes/arriving/readPayload.ts'
import { changeTime } from '../../changes/items/clocks.ts'
import { isItemKind } from '../../changes/items/kinds.ts'
import { orderForReaders, waitingCount } from '../../changes/items/outbox.ts'
import type { ChangePayload, OutboxRow } from '../../changes/items/payload.ts'
import {
  noteWritten,
  prepareChange,
  type WaitingChange,
  type Writer,
} from '../../changes/sending/writing.ts'
import { headOf } from '../../folder/context.ts'
import type { PassContext, PassNotes } from '../../folder/passContext.ts'
import { utcDay } from '../../format/pages.ts'
import type { MemberListRecord } from '../../format/records.ts'
import { roleAllows } from '../../members/authority.ts'
import { approvingDeviceOf, type ListedDevice } from '../../members/record.ts'
import { letOthersIn, SLICE_MS } from '../../slices.ts'
import { clearIssue, clearIssuesExcept, raiseIssue } from '../../store/issues.ts'
import { SYNC_MESSAGES } from '../../texts/messages.ts'
import { tallyOf } from '../others/tally.ts'
import { addLine, continueLines, type OwnLines, saveLines } from './ownLines.ts'
import { putOwnPage } from './ownPages.ts'

/** Others get their turn after so many items, or so many bytes. */
const MAX_ITEMS = 1000
const MAX_BYTES = 16 * 1024 * 1024

const ROLE_NAMES: Record<LibraryRole, string> = {
  owner: 'Owner',
  editor: 'Editor',
  reader: 'Reader',
}

type WrittenChange = WaitingChange & { ts: string }

/** One run over the outbox, in slices. */
type Run = {
  ctx: PassContext
  head: MemberListRecord
  epochKey: Uint8Array
  role: LibraryRole
  writer: Writer
  now: Date
  /** What is still to be looked at. */
  rows: Generator<OutboxRow>
  items: number
  bytes: number
  /** The names of the items that the role doesn't allow to change. */
  heldNames: Set<string>
  held: number
  tooLarge: number
  damaged: number
  pages: Set<string>
  state: 'running' | 'complete' | 'cut short'
}

/** `me` is this computer's entry in the head. */
export async function writeOutbox(ctx: PassContext, me: ListedDevice, notes: PassNotes) {
  const { libraryId } = ctx
  if (waitingCount(getDb(), libraryId) === 0) {
    for (const code of ['not-shared', 'too-large', 'damaged', 'page-limit'] as const) {
      clearIssue(libraryId, code)
    }
    return
  }
  const head = headOf(ctx)!
  const epochKey = ctx.keys.get(head.keyring.epoch)
  if (!epochKey) return

  const run: Run = {
    ctx,
    head,
    epochKey,
    role: me.member.role,
    writer: {
      deviceId: ctx.device.deviceId,
      memberId: me.member.memberId,
      approvedIn: me.device.approvedIn,
      isApproving: approvingDeviceOf(head) === ctx.device.deviceId,
    },
    now: ctx.now(),
    rows: orderForReaders(getDb(), libraryId),
    items: 0,
    bytes: 0,
    heldNames: new Set(),
    held: 0,
    tooLarge: 0,
    damaged: 0,
    pages: new Set(),
    state: 'running',
  }
  for (;;) {
    writeSlice(run)
    if (run.state !== 'running') break
    await letOthersIn()
  }
  notes.hasMoreToSend = run.state === 'cut short'
  reportHeldBack(run)
  for (const page of run.pages) await putOwnPage(ctx, page, notes)
}

/** Everything from reading a row to storing its line is one transaction. */
function writeSlice(run: Run) {
  const { ctx, writer } = run
  const { libraryId } = ctx
  const db = getDb()
  const end = performance.now() + SLICE_MS
  withTransaction(db, () => {
    const lines = continueLines(ctx, run.head, run.epochKey, run.now)
    const written: WrittenChange[] = []
    do {
      const row = nextRow(run)
      if (!row) break
      const outcome = writeRow(run, lines, row)
      if (outcome === 'stays') continue
      if (outcome !== 'done') written.push(outcome)
      run.items++
      db.prepare('DELETE FROM sync_outbox WHERE library_id = ? AND kind = ? AND item_id = ?').run(
        libraryId,
        row.kind,
        row.item_id,
      )
    } while (performance.now() < end)

    if (written.length === 0) return
    saveLines(lines)
    noteWritten(db, libraryId, writer, written)
    tallyOf(libraryId).sent += written.length
    for (const page of lines.changed) run.pages.add(page)
  })
}

/** Null at the end of the run. */
function nextRow(run: Run): OutboxRow | null {
  while (run.state === 'running') {
    const next = run.rows.next()
    if (next.done) run.state = 'complete'
    else if (run.items >= MAX_ITEMS || run.bytes >= MAX_BYTES) run.state = 'cut short'
    else return next.value
  }
  return null
}

/** Rows that were too large, so that no pass reads all of that again. A changed item has another row. */
const tooLargeRows = new Set<string>()

function writeRow(run: Run, lines: OwnLines, row: OutboxRow): WrittenChange | 'done' | 'stays' {
  const { libraryId } = run.ctx
  const rowKey = `${row.id} ${row.created_at}`
  if (tooLargeRows.has(rowKey)) return holdTooLarge(run, row)
  const change = prepareChange(getDb(), libraryId, row, run.writer)
  if (change === 'done') return 'done'
  if (change === 'damaged') {
    // Of a damaged version, the item itself is as it should be.
    if (isItemKind(row.kind)) run.damaged++
    return 'stays'
  }
  if (!roleAllows(run.role, authorizedOp(change.payload))) {
    run.held++
    const name = nameOfItem(change.payload.row)
    if (name !== null) run.heldNames.add(name)
    return 'stays'
  }
  const ts = changeTime(getDb(), row, change.clock, run.now)
  const added = addLine(lines, change.payload, ts)
  if (added === 'too-large') {
    tooLargeRows.add(rowKey)
    return holdTooLarge(run, row)
  }
  if (added === 'page-limit') {
    run.state = 'cut short'
    raiseIssue(libraryId, 'page-limit', utcDay(run.now), SYNC_MESSAGES.pageLimit)
  }
  if (typeof added === 'string') return 'stays'
  run.bytes += added
  return { ...change, ts }
}

/** Nobody can make an earlier version smaller. */
function holdTooLarge(run: Run, { kind }: OutboxRow): 'stays' {
  if (kind !== 'version') run.tooLarge++
  return 'stays'
}

/** A comment, an output, a file or a prompt's own block goes by the name of what it belongs to. */
export function nameOfItem(row: ChangePayload['row']): string | null {
  const ownerId = row.entity_id ?? row.prompt_id ?? row.scoped_to_prompt_id
  if (typeof ownerId !== 'string') return typeof row.name === 'string' ? row.name : null
  const owner = getDb()
    .prepare(`
      SELECT name FROM prompts WHERE id = :ownerId
      UNION ALL SELECT name FROM blocks WHERE id = :ownerId`)
    .get({ ownerId })
  return owner ? String(owner.name) : null
}

function reportHeldBack({ ctx, role, held, heldNames, tooLarge, damaged, now, state }: Run) {
  const { libraryId, library } = ctx
  const today = state === 'complete' ? [] : [utcDay(now)]
  clearIssuesExcept(libraryId, 'page-limit', new Set(today))
  const report = (code: 'not-shared' | 'too-large' | 'damaged', count: number, message: string) => {
    if (count > 0) raiseIssue(libraryId, code, 'this-device', message, String(count))
    else if (state === 'complete') clearIssue(libraryId, code, 'this-device')
  }
  const roleName = ROLE_NAMES[role]
  const { notShared, tooLarge: areTooLarge, damaged: areDamaged } = SYNC_MESSAGES
  report(
    'not-shared',
    held,
    notShared({ n: held, names: [...heldNames], library: library.name, role: roleName }),
  )
  report('too-large', tooLarge, areTooLarge({ n: tooLarge, library: library.name }))
  report('damaged', damaged, areDamaged({ n: damaged, library: library.name }))
}

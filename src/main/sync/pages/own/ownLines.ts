/**
 * This computer's lines: numbered from 1, each naming the one before by its hash, in pages of a day.
 * All of this runs in the transaction that takes the changes out of the outbox.
 */

import { getDb } from '../../../storage/database.ts'
import { isTooLarge } from '../../changes/arriving/readPayload.ts'
import type { ChangePayload } from '../../changes/items/payload.ts'
import { patchRow } from '../../folder/context.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { canonical } from '../../format/canonical.ts'
import { FORMAT } from '../../format/ids.ts'
import { limits, PAGE_LIMIT_BYTES } from '../../format/layout.ts'
import {
  encodeChange,
  MAX_PAGES_PER_DAY,
  pageHeader,
  pageName,
  sHash,
  utcDay,
} from '../../format/pages.ts'
import { type MemberListRecord, versionHash } from '../../format/records.ts'
import { ownPage, saveOwnPage } from './ownPages.ts'

/** The page that is being filled. */
type OpenPage = { name: string; parts: Uint8Array[]; lineBytes: number }

export type OwnLines = {
  ctx: PassContext
  /** The member list and the key under which the lines are written. */
  head: MemberListRecord
  epochKey: Uint8Array
  now: Date
  seq: number
  prev: string
  page: OpenPage | null
  /** The pages that have got lines. */
  changed: Set<string>
}

/** Goes on where this computer's last line stands. */
export function continueLines(
  ctx: PassContext,
  head: MemberListRecord,
  epochKey: Uint8Array,
  now: Date,
): OwnLines {
  const { seq, prev_hash: prev, page } = ctx.row
  const isOfToday = page?.startsWith(utcDay(now))
  return {
    ctx,
    head,
    epochKey,
    now,
    seq,
    prev,
    page: isOfToday ? reopenPage(ctx.libraryId, page!) : null,
    changed: new Set(),
  }
}

/** Gives the size of the line, or why it wasn't added. */
export function addLine(
  lines: OwnLines,
  payload: ChangePayload,
  ts: string,
): number | 'too-large' | 'page-limit' {
  if (isTooLarge(payload)) return 'too-large'
  const { ctx, head, epochKey, prev } = lines
  const seq = lines.seq + 1
  const header = {
    format: FORMAT,
    kind: 'change',
    libraryId: ctx.syncId,
    deviceId: ctx.device.deviceId,
    seq,
    prev,
    epoch: head.keyring.epoch,
    record: versionHash(head),
    ts,
  } as const
  const line = encodeChange(header, payload, epochKey, ctx.device.signPrivateKey)
  const bytes = Buffer.from(`${canonical(line)}\n`)
  if (bytes.length > limits.lineBytes) return 'too-large'
  const page = pageFor(lines, bytes.length, seq)
  if (!page) return 'page-limit'

  page.parts.push(bytes)
  page.lineBytes += bytes.length
  lines.changed.add(page.name)
  lines.seq = seq
  lines.prev = sHash(line.s)
  getDb()
    .prepare(`
      INSERT INTO sync_signed (library_id, seq, s, prev, page, kind, item_id)
      VALUES (?, ?, ?, ?, ?, ?, ?)`)
    .run(ctx.libraryId, seq, line.s, prev, page.name, payload.kind, payload.id)
  return bytes.length
}

export function saveLines(lines: OwnLines) {
  savePage(lines)
  const { ctx, seq, prev, page } = lines
  patchRow(ctx, { seq, prev_hash: prev, ...(page && { page: page.name }) })
}

/** The page with room for a line; null when this day has no pages left. */
function pageFor(lines: OwnLines, bytes: number, seq: number): OpenPage | null {
  const { page } = lines
  // One line is taken whatever its size.
  if (page && (page.lineBytes === 0 || page.lineBytes + bytes <= PAGE_LIMIT_BYTES)) return page
  savePage(lines)
  const name = nextPageName(lines)
  if (name === null) return null
  const { ctx, now } = lines
  const header = pageHeader({
    libraryId: ctx.syncId,
    deviceId: ctx.device.deviceId,
    page: name,
    openedAt: now.toISOString(),
    firstSeq: seq,
  })
  lines.page = { name, parts: [Buffer.from(`${canonical(header)}\n`)], lineBytes: 0 }
  return lines.page
}

function nextPageName({ ctx, now }: OwnLines): string | null {
  const day = utcDay(now)
  const last = getDb()
    .prepare('SELECT max(page) AS page FROM sync_own_pages WHERE library_id = ? AND page GLOB ?')
    .get(ctx.libraryId, `${day}-*`)?.page
  const number = typeof last === 'string' ? Number(last.slice(day.length + 1)) + 1 : 1
  return number > MAX_PAGES_PER_DAY ? null : pageName(day, number)
}

/** Null for a full one, which may hold a file of many megabytes. */
function reopenPage(libraryId: string, name: string): OpenPage | null {
  const bytes = ownPage(libraryId, name, PAGE_LIMIT_BYTES)
  if (!bytes) return null
  const headerBytes = bytes.indexOf('\n'.charCodeAt(0)) + 1
  return { name, parts: [bytes], lineBytes: bytes.length - headerBytes }
}

function savePage({ ctx, page, changed }: OwnLines) {
  if (!page || !changed.has(page.name)) return
  saveOwnPage(getDb(), ctx.libraryId, ctx.device.deviceId, page.name, Buffer.concat(page.parts))
}

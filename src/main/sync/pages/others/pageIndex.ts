/**
 * What the pages of another computer hold, by numbers and hashes. All of them may be far larger than
 * the memory, so the lines themselves stay in the bytes, which are read again if need be.
 */

import { hash } from 'node:crypto'
import { noteOversized, readCapped } from '../../folder/files.ts'
import type { PassContext, PassNotes } from '../../folder/passContext.ts'
import { isInt } from '../../format/checks.ts'
import { fromB64 } from '../../format/crypto.ts'
import { FORMAT } from '../../format/ids.ts'
import { limits } from '../../format/layout.ts'
import {
  type ChangeLine,
  hasTooManyRows,
  isChangeLine,
  isPageHeader,
  pageRows,
  sHash,
  verifyChange,
} from '../../format/pages.ts'
import type { DeviceEntry } from '../../format/records.ts'
import type { ListedFile } from '../../host.ts'
import { inSlices } from '../../slices.ts'
import { clearIssue, raiseIssue } from '../../store/issues.ts'
import { SYNC_MESSAGES } from '../../texts/messages.ts'
import { cacheTag } from './pageTags.ts'

/** A line that its computer has signed. */
export type IndexedLine = {
  seq: number
  hash: string
  prev: string
  path: string
  /** Where it stands in its page. */
  start: number
  end: number
}

export type PageIndex = {
  file: ListedFile
  /** How many bytes were looked at, and their hash. */
  size: number
  digest: string
  lines: IndexedLine[]
  hasHeader: boolean
  /** Something in it didn't check out. */
  isAltered: boolean
  /** Its last row is still arriving. */
  isCutOff: boolean
  endsRow: boolean
  /** By its header, until its lines are known. */
  firstSeq: number
  /** Its lines aren't known yet, or were let go of. */
  isPutOff: boolean
}

/** The last line that was taken, and the next one that the member list pins: that one needs all before it. */
export type Turn = { after: number; pin: number }

/** Of pages that aren't used up: what was checked once isn't checked again. By library and path. */
const indexed = new Map<string, PageIndex>()

const LINE_FEED = 10
const MOST_COPIES = 4

/**
 * Reads the pages that have changed since they were last found in order. Behind a line that never comes,
 * somebody may write without end: so of what isn't its `turn` yet, only the nearest is looked into.
 */
export async function indexPages(
  ctx: PassContext,
  device: DeviceEntry,
  files: readonly ListedFile[],
  notes: PassNotes,
  turn: Turn = { after: 0, pin: Number.POSITIVE_INFINITY },
): Promise<{ pages: PageIndex[]; bytes: PageBytes }> {
  const found: PageIndex[] = []
  const kept = new PageBytes(ctx)
  for (const file of files) {
    const known = indexed.get(`${ctx.syncId}:${file.path}`)
    if (known && isAsRead(known, file)) {
      found.push(known)
      kept.add(known)
      continue
    }
    const bytes = await readPage(ctx, file, notes)
    if (!bytes) continue
    const page = putOff(file, bytes.length, firstSeqOf(bytes))
    found.push(page)
    kept.add(page, bytes)
  }

  const pages: PageIndex[] = []
  let ahead = 0
  let hasNext = false
  let through = turn.pin
  for (const page of found.toSorted((a, b) => a.firstSeq - b.firstSeq)) {
    // Several may have the same numbers, where two copies of a computer write: they are judged together.
    const most = page.firstSeq > through ? memory.maxLines : MOST_COPIES * memory.maxLines
    const isFar = (seq: number) =>
      ahead >= most && seq > turn.pin && (hasNext || seq > turn.after + 1)
    const next = isFar(page.firstSeq) ? page : await lookInto(ctx, device, page, kept, notes)
    if (!next) continue
    // Anybody can have a page say that it begins with the next line.
    const firstSeq = firstSeqAfter(next, turn)
    if (isFar(firstSeq)) {
      pages.push(letGo(ctx, { ...next, firstSeq }))
      continue
    }
    pages.push(next)
    hasNext ||= firstSeq === turn.after + 1
    through = Math.max(through, next.firstSeq + next.lines.length - 1)
    if ((next.lines.at(-1)?.seq ?? 0) > turn.after) ahead += next.lines.length
  }
  return { pages, bytes: kept }
}

async function readPage(
  { libraryId, location }: PassContext,
  { path, tag }: ListedFile,
  notes: PassNotes,
): Promise<Uint8Array | null> {
  const bytes = await readCapped(location!, path, limits.pageBytes)
  if (bytes === 'not-available') notes.notAvailable.add(path)
  if (bytes === 'missing' || bytes === 'not-available') return null
  if (bytes === 'too-large' || hasTooManyRows(bytes)) {
    noteOversized(libraryId, path)
    cacheTag(libraryId, path, tag)
    return null
  }
  clearIssue(libraryId, 'oversized', path)
  return bytes
}

function firstSeqOf(bytes: Uint8Array): number {
  const { value } = pageRows(bytes).next().value!
  return isPageHeader(value) && isInt(value.firstSeq, 1) ? value.firstSeq : 0
}

function firstSeqAfter({ lines, firstSeq }: PageIndex, { after }: Turn): number {
  const seqs = lines.flatMap(({ seq }) => (seq > after ? seq : []))
  return seqs.length > 0 ? seqs.reduce((a, b) => Math.min(a, b)) : firstSeq
}

function putOff(file: ListedFile, size: number, firstSeq: number): PageIndex {
  const unknown = { hasHeader: false, isAltered: false, isCutOff: false, endsRow: false }
  return { file, size, digest: '', lines: [], ...unknown, firstSeq, isPutOff: true }
}

function letGo({ syncId }: PassContext, { file, size, firstSeq }: PageIndex): PageIndex {
  const page = putOff(file, size, firstSeq)
  indexed.set(`${syncId}:${file.path}`, page)
  return page
}

async function lookInto(
  ctx: PassContext,
  device: DeviceEntry,
  page: PageIndex,
  kept: PageBytes,
  notes: PassNotes,
): Promise<PageIndex | null> {
  if (!page.isPutOff) return page
  const { file } = page
  const bytes = kept.page(file.path) ?? (await readPage(ctx, file, notes))
  if (!bytes) return null
  const next = await indexPage(ctx, device, file, bytes)
  const { path } = file
  if (next.isAltered) raiseIssue(ctx.libraryId, 'altered', path, SYNC_MESSAGES.altered, path)
  else clearIssue(ctx.libraryId, 'altered', path)
  kept.add(next, bytes)
  return next
}

/** For a page that needn't be read again. */
export function forgetIndex({ syncId }: PassContext, path: string) {
  indexed.delete(`${syncId}:${path}`)
}

/** How much of the pages is kept in memory at the same time, and how many lines are known that wait. */
export const memory = { maxBytes: 16 * 1024 * 1024, maxLines: 50_000 }

export class PageBytes {
  readonly #ctx: PassContext
  readonly #pages = new Map<string, PageIndex>()
  readonly #kept = new Map<string, Uint8Array>()
  #size = 0

  constructor(ctx: PassContext) {
    this.#ctx = ctx
  }

  /** Without its bytes, a page is loaded when one of its lines is needed. */
  add(page: PageIndex, bytes?: Uint8Array) {
    this.#pages.set(page.file.path, page)
    if (!bytes || this.#kept.has(page.file.path)) return
    // The first ones are needed first.
    if (this.#size > 0 && this.#size + bytes.length > memory.maxBytes) return
    this.#kept.set(page.file.path, bytes)
    this.#size += bytes.length
  }

  /** Null when its page has to be loaded. */
  lineAt({ path, start, end }: IndexedLine): ChangeLine | null {
    const bytes = this.#kept.get(path)
    return bytes ? JSON.parse(new TextDecoder().decode(bytes.subarray(start, end))) : null
  }

  page(path: string): Uint8Array | undefined {
    return this.#kept.get(path)
  }

  /** In place of the others. Fails for a page that isn't as it was any more. */
  async load(path: string): Promise<boolean> {
    if (this.#kept.has(path)) return true
    const page = this.#pages.get(path)!
    const bytes = await readCapped(this.#ctx.location!, path, limits.pageBytes)
    if (typeof bytes === 'string' || !beginsWith(bytes, page)) return false
    this.#kept.clear()
    this.#kept.set(path, bytes)
    return true
  }
}

async function indexPage(
  { syncId }: PassContext,
  device: DeviceEntry,
  file: ListedFile,
  bytes: Uint8Array,
): Promise<PageIndex> {
  const indexKey = `${syncId}:${file.path}`
  const known = indexed.get(indexKey)
  const checked = known?.endsRow && beginsWith(bytes, known) ? known : null
  const page: PageIndex = {
    file,
    size: bytes.length,
    digest: hash('sha256', bytes),
    lines: [...(checked?.lines ?? [])],
    hasHeader: checked?.hasHeader ?? false,
    isAltered: checked?.isAltered ?? false,
    isCutOff: false,
    // The next row will begin where this one ends.
    endsRow: bytes.at(-1) === LINE_FEED,
    firstSeq: 0,
    isPutOff: false,
  }
  const key = fromB64(device.signingPublicKey)
  const pause = inSlices()
  for (const { start, end, value, isCutOff } of pageRows(bytes, checked?.size)) {
    await pause()
    if (isCutOff) page.isCutOff = true
    else if (start === 0 && isPageHeader(value)) {
      page.hasHeader = value.deviceId === device.deviceId && value.libraryId === syncId
    } else if (start > 0 && isLineOf(value, syncId, device.deviceId) && verifyChange(value, key)) {
      const { seq, prev } = value.h
      // There may be a million of them: in its place, each hash is kept once.
      const before = page.lines.at(-1)?.hash
      const link = prev === before ? before : prev
      page.lines.push({ seq, hash: sHash(value.s), prev: link, path: file.path, start, end })
    } else page.isAltered = true
  }
  const [first] = page.lines
  page.firstSeq = page.lines.reduce((least, { seq }) => Math.min(least, seq), first?.seq ?? 0)
  indexed.set(indexKey, page)
  return page
}

/** Whether nothing has touched a page since it was read whole. */
function isAsRead({ file: read, size }: PageIndex, file: ListedFile): boolean {
  return read.tag === file.tag && read.changedAt === file.changedAt && size === file.size
}

/** Whether a page is as it was, but for what has come after it. */
function beginsWith(bytes: Uint8Array, { size, digest }: PageIndex): boolean {
  return bytes.length >= size && hash('sha256', bytes.subarray(0, size)) === digest
}

function isLineOf(value: unknown, syncId: string, deviceId: string): value is ChangeLine {
  if (!isChangeLine(value)) return false
  const { h } = value
  return (
    h.format === FORMAT &&
    h.kind === 'change' &&
    h.libraryId === syncId &&
    h.deviceId === deviceId &&
    isInt(h.epoch, 1) &&
    [h.prev, h.record, h.ts].every((text) => typeof text === 'string')
  )
}

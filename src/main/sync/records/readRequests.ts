/** The requests and vouchers that lie in a library's folder. */

import { noteOversized, readCapped } from '../folder/files.ts'
import type { PassContext, PassNotes } from '../folder/passContext.ts'
import {
  limits,
  REQUEST_FILE_RE,
  REQUESTS_DIR,
  VOUCHER_FILE_RE,
  VOUCHERS_DIR,
} from '../format/layout.ts'
import type { DeviceVoucher } from '../format/proofs.ts'
import { type FolderRequest, parseRequest, parseVoucher } from '../format/requests.ts'
import type { ListedFile } from '../host.ts'
import { cachedTags, cacheTag } from '../pages/others/pageTags.ts'
import { clearIssue, raiseIssue } from '../store/issues.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'

/** Changes with the kinds of requests that are understood: what an older version refused is read again. */
const KINDS_KNOWN = 'kinds-3'

type Found<Value> = { values: Value[]; isCapped: boolean }

type Reader<Value> = {
  folder: string
  pattern: RegExp
  maxBytes: number
  /** How a refused file is remembered. */
  tagOf: (tag: string) => string
  /** Null for a file that isn't what its path says. */
  parse: (bytes: Uint8Array, syncId: string, path: string) => Value | null
}

const REQUESTS: Reader<FolderRequest> = {
  folder: REQUESTS_DIR,
  pattern: REQUEST_FILE_RE,
  maxBytes: limits.requestBytes,
  tagOf: (tag) => `${KINDS_KNOWN}:${tag}`,
  parse(bytes, syncId, path) {
    const request = parseRequest(bytes, syncId)
    return request?.deviceId === REQUEST_FILE_RE.exec(path)![1] ? request : null
  },
}

const VOUCHERS: Reader<DeviceVoucher> = {
  folder: VOUCHERS_DIR,
  pattern: VOUCHER_FILE_RE,
  maxBytes: limits.voucherBytes,
  tagOf: (tag) => tag,
  parse(bytes, syncId, path) {
    const voucher = parseVoucher(bytes, syncId)
    const [, voucherDeviceId, deviceId] = VOUCHER_FILE_RE.exec(path)!
    const isNamed = voucher?.voucherDeviceId === voucherDeviceId && voucher.deviceId === deviceId
    return isNamed ? voucher : null
  },
}

/** What was found sound in the last pass, and still waits for somebody. By library and folder, then by path. */
const waiting = new Map<string, Map<string, { file: ListedFile; value: unknown }>>()

export async function readRequests(ctx: PassContext, notes: PassNotes) {
  const requests = await readAll(ctx, notes, REQUESTS)
  const vouchers = await readAll(ctx, notes, VOUCHERS)
  if (requests.isCapped || vouchers.isCapped) {
    raiseIssue(ctx.libraryId, 'too-many-requests', 'requests', SYNC_MESSAGES.tooManyRequests)
  } else clearIssue(ctx.libraryId, 'too-many-requests')
  return { requests: requests.values, vouchers: vouchers.values }
}

/** This computer's own file first, then the oldest; nobody can bury the others under thousands. */
async function readAll<Value>(
  ctx: PassContext,
  notes: PassNotes,
  { folder, pattern, maxBytes, tagOf, parse }: Reader<Value>,
): Promise<Found<Value>> {
  const { libraryId, location, syncId, device } = ctx
  const refused = cachedTags(libraryId, `${folder}/`)
  const isOwn = ({ path }: ListedFile) => pattern.exec(path)![1] === device.deviceId
  const files = (await location!.list(`${folder}/`))
    .filter(({ path, tag }) => pattern.test(path) && refused.get(path) !== tagOf(tag))
    .sort((a, b) => Number(isOwn(b)) - Number(isOwn(a)) || a.modifiedAt - b.modifiedAt)
  const values: Value[] = []
  const known = waiting.get(`${syncId}/${folder}`)
  const sound: typeof known = new Map()
  waiting.set(`${syncId}/${folder}`, sound)
  for (const file of files.slice(0, limits.requestsPerPass)) {
    const { path, tag } = file
    const before = known?.get(path)
    if (before?.file.tag === tag && before.file.changedAt === file.changedAt) {
      sound.set(path, before)
      values.push(before.value as Value)
      continue
    }
    const bytes = await readCapped(location!, path, maxBytes)
    if (bytes === 'too-large') noteOversized(libraryId, path)
    if (bytes === 'not-available') notes.notAvailable.add(path)
    if (typeof bytes === 'string') continue
    clearIssue(libraryId, 'oversized', path)
    const value = parse(bytes, syncId, path)
    if (value) {
      values.push(value)
      sound.set(path, { file, value })
    } else cacheTag(libraryId, path, tagOf(tag))
  }
  return { values, isCapped: files.length > limits.requestsPerPass }
}

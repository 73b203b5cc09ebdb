/** What somebody wrote when they had no right to any more: the member list doesn't vouch for it. */

import { isItemKind } from '../../changes/items/kinds.ts'
import type { ChangePayload, SyncedKind } from '../../changes/items/payload.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { limits, PAGES_DIR } from '../../format/layout.ts'
import type { ChangeLine } from '../../format/pages.ts'
import type { ListedFile } from '../../host.ts'
import { authorRole, boundaryOf, roleAllows } from '../../members/authority.ts'
import { deviceIsActive, findDevice } from '../../members/record.ts'
import { readLine } from '../others/applyLine.ts'
import type { Author } from '../others/listView.ts'
import { cachedTags } from '../others/pageTags.ts'
import { appliedCount } from '../others/readState.ts'
import { isTaken, type PlacedLine, signedLines } from '../others/takenLines.ts'

type Chain = PassContext['chain']

export type LateLine = {
  author: Author
  line: ChangeLine
  path: string
  payload: ChangePayload & { kind: SyncedKind | 'rating' | 'version' }
}

/** The last of each stretch of lines that are judged alike: those between two pins. Begins with 0. */
export function judgedUntil(chain: Chain, deviceId: string): number[] {
  const pins = chain.map((record) => boundaryOf(record, deviceId)?.seq ?? 0)
  return [...new Set([0, ...pins, Number.MAX_SAFE_INTEGER])].sort((a, b) => a - b)
}

type Right = 'rate' | 'upsert'

/** What the author of a line might do under `known`, an earlier state of the member list, and may not any more. */
function lostSince(known: Chain, chain: Chain, deviceId: string, seq: number): Right[] {
  // Whoever isn't on it yet came with all rights.
  const isKnown = known.length > 0 && findDevice(known.at(-1)!, deviceId) !== null
  const rights = ['rate', 'upsert'] as const
  return rights.filter(
    (right) => !may(chain, deviceId, seq, right) && (!isKnown || may(known, deviceId, seq, right)),
  )
}

/** The same for all lines of a computer up to `lastSeq`. */
export function rightsLost(known: Chain, chain: Chain, deviceId: string, lastSeq: number): Right[] {
  const ends = judgedUntil(chain, deviceId)
  return ends.flatMap((seq, at) =>
    at > 0 && ends[at - 1] < lastSeq ? lostSince(known, chain, deviceId, seq) : [],
  )
}

/** What has stood for so long isn't touched any more, nor is anybody asked about it. */
const LONG_DAYS = 30
const DAY_MS = 24 * 60 * 60 * 1000

export function isLongAgo({ createdAt }: Chain[number], now: Date): boolean {
  return Date.parse(createdAt) < now.getTime() - LONG_DAYS * DAY_MS
}

export function leftLongAgo({ chain, now }: PassContext, { member, device }: Author): boolean {
  return isLongAgo(chain[(device.revokedIn ?? member.removedIn)! - 1], now())
}

/**
 * Those that were taken here and counted under `known`, without what they brought: all together, that may be more than
 * the memory holds. Null while some of what was taken can't be had. Of somebody who has left, it may never come again:
 * then `areAll` is false.
 */
export async function takenLateLines(
  ctx: PassContext,
  author: Author,
  known: Chain,
  files: readonly ListedFile[],
): Promise<{ late: LateLine[]; areAll: boolean } | null> {
  const { deviceId } = author.device
  const late: LateLine[] = []
  let taken = 0
  let isHeldUp = false
  for await (const signed of signedLines(ctx, author, files)) {
    if (!signed) isHeldUp = true
    if (!signed || !isTaken(ctx, signed.line)) continue
    taken++
    const lost = lostSince(known, ctx.chain, deviceId, signed.line.h.seq)
    const said = lost.length > 0 ? readLate(ctx, author, signed) : []
    for (const { payload, line, ...place } of said) {
      if (!lost.includes(payload.kind === 'rating' ? 'rate' : 'upsert')) continue
      const { attachments: _, ...rest } = payload
      late.push({ ...place, line: { ...line, c: '' }, payload: { ...rest, row: {} } })
    }
  }
  const areAll = taken === appliedCount(ctx.libraryId, deviceId)
  return areAll || (!isHeldUp && isGoneForGood(ctx, author, files)) ? { late, areAll } : null
}

/**
 * All that lie in the folder, and whatever nobody takes since other lines are missing before it. Null for a page that
 * can't be had now.
 */
export async function* untakenLines(
  ctx: PassContext,
  author: Author,
  files: readonly ListedFile[],
): AsyncGenerator<LateLine | null> {
  const { deviceId, abandonedThrough } = author.device
  for await (const signed of signedLines(ctx, author, files)) {
    if (!signed) {
      yield null
      continue
    }
    const { seq } = signed.line.h
    const isGivenUp = seq <= (abandonedThrough ?? 0) && !isTaken(ctx, signed.line)
    if (isGivenUp || !may(ctx.chain, deviceId, seq, 'upsert')) yield* readLate(ctx, author, signed)
  }
}

/**
 * Whoever has left brings no file again that the folder has lost, nor mends one. Nor need anybody ever come to a new
 * one: what they wrote in the old one, others have sent there.
 */
export function isGoneForGood(
  ctx: PassContext,
  author: Author,
  files: readonly ListedFile[],
): boolean {
  const folder = `${PAGES_DIR}/${author.device.deviceId}/`
  const listed = new Set(files.flatMap(({ path }) => (path.startsWith(folder) ? path : [])))
  const known = [...cachedTags(ctx.libraryId, folder).keys()]
  if (listed.size === 0 && known.length === 0) return true
  if (deviceIsActive(author.member, author.device)) return false
  return known.some((path) => !listed.has(path)) || leftLongAgo(ctx, author)
}

function readLate(ctx: PassContext, author: Author, { line, path }: PlacedLine): LateLine[] {
  const payload = readLine(ctx, line, limits.payloadBytes)
  if (typeof payload !== 'object') return []
  const { kind } = payload
  // Readers may give stars.
  const isStars = kind === 'rating' && authorRole(ctx.chain, line.h.deviceId, line.h.seq) === null
  if (!isItemKind(kind) && !isStars && kind !== 'version') return []
  return [{ author, line, path, payload: { ...payload, kind } }]
}

function may(chain: Chain, deviceId: string, seq: number, right: Right): boolean {
  const role = authorRole(chain, deviceId, seq)
  return role !== null && roleAllows(role, right)
}

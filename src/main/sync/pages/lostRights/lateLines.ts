/** What somebody wrote when they had no right to any more: the member list doesn't vouch for it. */

import { isItemKind } from '../../changes/items/kinds.ts'
import type { ChangePayload, SyncedKind } from '../../changes/items/payload.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { limits, PAGES_DIR } from '../../format/layout.ts'
import type { ChangeLine } from '../../format/pages.ts'
import type { ListedFile } from '../../host.ts'
import { authorRole, boundaryOf } from '../../members/authority.ts'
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

/** Where these lines begin, each time that the computer lost the right. */
export function lateFrom(chain: Chain, deviceId: string): number[] {
  const ends = judgedUntil(chain, deviceId)
  return ends.flatMap((seq, at) => {
    const wasLate = at > 1 && !mayEdit(chain, deviceId, ends[at - 1])
    return at > 0 && !wasLate && !mayEdit(chain, deviceId, seq) ? ends[at - 1] + 1 : []
  })
}

/** What has stood for so long isn't touched any more, nor is anybody asked about it. */
const LONG_DAYS = 30
const DAY_MS = 24 * 60 * 60 * 1000

/** Whether the computer's last loss of rights in these member lists was that long ago. */
export function isLongAgo(chain: Chain, deviceId: string, now: Date): boolean {
  const rights = chain.map((record) => {
    const listed = findDevice(record, deviceId)
    if (!listed || !deviceIsActive(listed.member, listed.device)) return 0
    return listed.member.role === 'reader' ? 1 : 2
  })
  const lostIn = chain.findLast((_, at) => at > 0 && rights[at] < rights[at - 1])
  return lostIn !== undefined && Date.parse(lostIn.createdAt) < now.getTime() - LONG_DAYS * DAY_MS
}

/**
 * Those that were taken here, without what they brought: all together, that may be more than the memory holds. Null
 * while some of what was taken can't be had. Of somebody who has left, it may never come again: then `areAll` is false.
 */
export async function takenLateLines(
  ctx: PassContext,
  author: Author,
  files: readonly ListedFile[],
): Promise<{ late: LateLine[]; areAll: boolean } | null> {
  const { deviceId } = author.device
  const late: LateLine[] = []
  let taken = 0
  for await (const signed of signedLines(ctx, author, files)) {
    if (!signed || !isTaken(ctx, signed.line)) continue
    taken++
    const isLate = !mayEdit(ctx.chain, deviceId, signed.line.h.seq)
    for (const { payload, line, ...place } of isLate ? readLate(ctx, author, signed) : []) {
      const { attachments: _, ...said } = payload
      late.push({ ...place, line: { ...line, c: '' }, payload: { ...said, row: {} } })
    }
  }
  const areAll = taken === appliedCount(ctx.libraryId, deviceId)
  return areAll || isGoneForGood(ctx, author, files) ? { late, areAll } : null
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
    if (isGivenUp || !mayEdit(ctx.chain, deviceId, seq)) yield* readLate(ctx, author, signed)
  }
}

/**
 * Whoever has left brings no file again that the folder has lost. Nor need anybody ever come to a new one: what they
 * wrote in the old one, others have sent there.
 */
export function isGoneForGood(
  { libraryId }: PassContext,
  { member, device }: Author,
  files: readonly ListedFile[],
): boolean {
  const folder = `${PAGES_DIR}/${device.deviceId}/`
  const listed = new Set(files.flatMap(({ path }) => (path.startsWith(folder) ? path : [])))
  const known = [...cachedTags(libraryId, folder).keys()]
  if (listed.size === 0 && known.length === 0) return true
  return !deviceIsActive(member, device) && known.some((path) => !listed.has(path))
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

function mayEdit(chain: Chain, deviceId: string, seq: number): boolean {
  const role = authorRole(chain, deviceId, seq)
  return role !== null && role !== 'reader'
}

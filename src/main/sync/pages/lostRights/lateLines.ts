/** What somebody wrote when they had no right to any more: the member list doesn't vouch for it. */

import { isItemKind } from '../../changes/items/kinds.ts'
import type { ChangePayload, SyncedKind } from '../../changes/items/payload.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { limits, PAGES_DIR } from '../../format/layout.ts'
import type { ChangeLine } from '../../format/pages.ts'
import type { ListedFile } from '../../host.ts'
import { authorRole, boundaryOf, roleAllows } from '../../members/authority.ts'
import { deviceIsActive } from '../../members/record.ts'
import { readLine } from '../others/applyLine.ts'
import type { Author } from '../others/listView.ts'
import { cachedTags } from '../others/pageTags.ts'
import { everApplied } from '../others/readState.ts'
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

/** Lines behind `after` up to `through`, and what their author may not do any more. */
type Lost = { after: number; through: number; rights: Right[] }
type Right = (typeof RIGHTS)[number]
const RIGHTS = ['rate', 'upsert'] as const

/** Of a computer's lines up to `lastSeq`: what one of the `former` member lists allowed, and the newest doesn't. */
export function rightsLost(
  former: readonly Chain[],
  chain: Chain,
  deviceId: string,
  lastSeq: number,
): Lost[] {
  const ends = judgedUntil([...former.flat(), ...chain], deviceId)
  return ends.flatMap((through, at): Lost | [] => {
    const after = ends[at - 1]
    if (at === 0 || after >= lastSeq) return []
    const rights = RIGHTS.filter(
      (right) =>
        !may(chain, deviceId, through, right) &&
        former.some((list) => may(list, deviceId, through, right)),
    )
    return rights.length > 0 ? { after, through, rights } : []
  })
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
 * Has `take` see each line of a computer that was taken here. Gives "some" where the others are gone for good, and null
 * while they can't be had.
 */
export async function findTaken(
  ctx: PassContext,
  author: Author,
  files: readonly ListedFile[],
  take: (signed: PlacedLine) => void,
): Promise<'all' | 'some' | null> {
  let taken = 0
  let isHeldUp = false
  for await (const signed of signedLines(ctx, author, files)) {
    if (!signed) isHeldUp = true
    if (!signed || !isTaken(ctx, signed.line)) continue
    taken++
    take(signed)
  }
  if (taken === everApplied(ctx.libraryId, author.device.deviceId).count) return 'all'
  return !isHeldUp && isGoneForGood(ctx, author, files) ? 'some' : null
}

/** What a line said that its author may not say any more. Without what it brought: all together, that may be too much. */
export function lateLine(
  ctx: PassContext,
  author: Author,
  signed: PlacedLine,
  lost: readonly Lost[],
): LateLine[] {
  const { seq } = signed.line.h
  const rights = lost.find(({ after, through }) => seq > after && seq <= through)?.rights ?? []
  const said = rights.length > 0 ? readLate(ctx, author, signed) : []
  return said
    .filter(({ payload }) => rights.includes(payload.kind === 'rating' ? 'rate' : 'upsert'))
    .map(({ line, payload: { attachments: _, ...payload }, ...place }) => ({
      ...place,
      line: { ...line, c: '' },
      payload: { ...payload, row: {} },
    }))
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
 * Dan has left: his computer brings no file again that the folder has lost, nor mends one. And anybody's computer may
 * never come to a library's new folder: what it wrote in the old one, others have sent there.
 */
function isGoneForGood(ctx: PassContext, author: Author, files: readonly ListedFile[]): boolean {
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

import { headOf } from '../folder/context.ts'
import { readCapped } from '../folder/files.ts'
import type { PassContext } from '../folder/passContext.ts'
import { fromB64 } from '../format/crypto.ts'
import { limits, PAGE_FILE_RE, PAGES_DIR } from '../format/layout.ts'
import { hasTooManyRows, parsePage, sHash, verifyChange } from '../format/pages.ts'
import type { DeviceEntry, VerifiedBoundary } from '../format/records.ts'
import { LocationError } from '../host.ts'
import { boundaryOf } from '../members/authority.ts'
import type { MemberListOp } from '../members/operations.ts'
import { findDevice } from '../members/record.ts'
import { appliedState } from '../pages/others/readState.ts'
import { inSlices } from '../slices.ts'

type Links = Map<number, { hash: string; prev: string }[]>

type Skip = Pick<Extract<MemberListOp, { type: 'abandon-gap' }>, 'through' | 'behind'>

/**
 * Through which number a lost computer's changes are given up, at least `asked`. A version that revoked
 * it may vouch for later ones: of these, what still leads up to there is kept. Where the next version revokes
 * it, that one vouches for what has arrived.
 */
export async function skipThrough(
  ctx: PassContext,
  deviceId: string,
  asked: number,
): Promise<Skip> {
  const head = headOf(ctx)
  const listed = head && findDevice(head, deviceId)
  if (!listed || !ctx.location) return { through: asked }
  const revokedIn = listed.device.revokedIn ?? listed.member.removedIn
  if (revokedIn === null) return skipToArrived(ctx, listed.device, asked)
  const cutOff = boundaryOf(ctx.chain[revokedIn - 1], deviceId)
  if (!cutOff || cutOff.seq === 0) return { through: asked }

  const links = await linksOf(ctx, listed.device, 0, cutOff.seq)
  const missing = links && newestMissing(links, cutOff)
  return { through: missing ? Math.min(Math.max(missing, asked), cutOff.seq) : asked }
}

/**
 * By the hash of one line, the list vouches for an unbroken run that leads to it. Where there are several
 * gaps, the longest run counts.
 */
async function skipToArrived(ctx: PassContext, device: DeviceEntry, asked: number): Promise<Skip> {
  const { lastSeq } = appliedState(ctx.libraryId, device.deviceId)
  const links = await linksOf(ctx, device, Math.max(asked, lastSeq))
  const runs: { first: number; last: VerifiedBoundary }[] = []
  for (const [seq, candidates] of [...(links ?? [])].sort(([a], [b]) => a - b)) {
    const run = runs.at(-1)
    const next = run?.last.seq === seq - 1 && candidates.find(({ prev }) => prev === run.last.hash)
    if (next) run.last = { seq, hash: next.hash }
    else runs.push({ first: seq, last: { seq, hash: candidates[0].hash } })
  }
  const lengthOf = ({ first, last }: (typeof runs)[number]) => last.seq - first
  const [longest] = runs.toSorted((a, b) => lengthOf(b) - lengthOf(a))
  if (!longest) return { through: asked }
  return { through: longest.first - 1, behind: longest.last }
}

/** Null where nothing is missing, or where a line stands in the way that doesn't belong. */
function newestMissing(links: Links, cutOff: VerifiedBoundary): number | null {
  let wanted = cutOff.hash
  for (let seq = cutOff.seq; seq >= 1; seq--) {
    const candidates = links.get(seq)
    if (!candidates) return seq
    const link = candidates.find(({ hash }) => hash === wanted)
    if (!link) return null
    wanted = link.prev
  }
  return null
}

/** What the computer has signed, as far as its pages can be read; null without the folder. */
async function linksOf(
  { location, syncId }: PassContext,
  device: DeviceEntry,
  after: number,
  through = Number.POSITIVE_INFINITY,
): Promise<Links | null> {
  const links: Links = new Map()
  const key = fromB64(device.signingPublicKey)
  const pause = inSlices()
  try {
    for (const { path } of await location!.list(`${PAGES_DIR}/${device.deviceId}/`)) {
      if (!PAGE_FILE_RE.test(path)) continue
      const bytes = await readCapped(location!, path, limits.pageBytes).catch(() => null)
      if (!bytes || typeof bytes === 'string' || hasTooManyRows(bytes)) continue
      for (const line of parsePage(bytes).lines) {
        const { seq, prev, deviceId, libraryId } = line.h
        if (seq <= after || seq > through) continue
        if (deviceId !== device.deviceId || libraryId !== syncId) continue
        await pause()
        if (!verifyChange(line, key)) continue
        links.getOrInsertComputed(seq, () => []).push({ hash: sHash(line.s), prev })
      }
    }
    return links
  } catch (error) {
    if (error instanceof LocationError) return null
    throw error
  }
}

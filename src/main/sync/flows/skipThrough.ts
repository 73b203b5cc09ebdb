import { headOf } from '../folder/context.ts'
import { readCapped } from '../folder/files.ts'
import type { PassContext } from '../folder/passContext.ts'
import { fromB64 } from '../format/crypto.ts'
import { limits, PAGE_FILE_RE, PAGES_DIR } from '../format/layout.ts'
import { hasTooManyRows, parsePage, sHash, verifyChange } from '../format/pages.ts'
import type { DeviceEntry, VerifiedBoundary } from '../format/records.ts'
import { LocationError } from '../host.ts'
import { boundaryOf } from '../members/authority.ts'
import { findDevice } from '../members/record.ts'
import { inSlices } from '../slices.ts'

type Links = Map<number, { hash: string; prev: string }[]>

/**
 * Through which number a lost computer's changes are given up, at least `asked`. A version that revoked
 * it may vouch for later ones: of these, what still leads up to there is kept.
 */
export async function skipThrough(
  ctx: PassContext,
  deviceId: string,
  asked: number,
): Promise<number> {
  const head = headOf(ctx)
  const listed = head && findDevice(head, deviceId)
  if (!listed || !ctx.location) return asked
  const revokedIn = listed.device.revokedIn ?? listed.member.removedIn
  const revoking = revokedIn === null ? undefined : ctx.chain[revokedIn - 1]
  const cutOff = revoking && boundaryOf(revoking, deviceId)
  if (!cutOff || cutOff.seq === 0) return asked

  const links = await linksUpTo(ctx, listed.device, cutOff.seq)
  const missing = links && newestMissing(links, cutOff)
  return missing ? Math.min(Math.max(missing, asked), cutOff.seq) : asked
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
async function linksUpTo(
  { location, syncId }: PassContext,
  device: DeviceEntry,
  through: number,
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
        if (seq > through || deviceId !== device.deviceId || libraryId !== syncId) continue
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

/**
 * A computer's disk was copied, and both copies wrote under the same keys. Before one of them goes on
 * with new keys, it saves what only the shared folder has of the other.
 */

import { getDb } from '../../../storage/database.ts'
import { applyPayload } from '../../changes/arriving/apply.ts'
import type { ItemKey } from '../../changes/items/outbox.ts'
import type { ChangePayload } from '../../changes/items/payload.ts'
import { keepReplacedPackItems } from '../../changes/twice/packCopies.ts'
import { writeToFolder } from '../../folder/files.ts'
import type { PassContext } from '../../folder/passContext.ts'
import { PAGE_FILE_RE, PAGES_DIR, pagePath } from '../../format/layout.ts'
import { type ChangeLine, sHash, verifyChange } from '../../format/pages.ts'
import { LocationError } from '../../host.ts'
import { boundaryOf } from '../../members/authority.ts'
import type { ListedDevice } from '../../members/record.ts'
import { letOthersIn } from '../../slices.ts'
import { applySlice, readLine } from '../others/applyLine.ts'
import { linesOfPage } from '../others/takenLines.ts'
import { ownPage, ownPageNames } from './ownPages.ts'

/** What this computer has ever signed a change of. */
export function signedItems(libraryId: string): ItemKey[] {
  return getDb()
    .prepare(`
      SELECT DISTINCT kind, item_id AS id FROM sync_signed
      WHERE library_id = ? AND kind IS NOT NULL AND kind <> 'ack'`)
    .all(libraryId) as ItemKey[]
}

/**
 * Puts this copy's pages back where the member list vouches for them: the other copy may have written
 * its own in their place.
 */
export async function restorePinnedPages(ctx: PassContext, { member, device }: ListedDevice) {
  const { libraryId, chain } = ctx
  const revokedIn = device.revokedIn ?? member.removedIn
  const pin = revokedIn === null ? null : boundaryOf(chain[revokedIn - 1], device.deviceId)
  if (!pin || pin.seq === 0) return
  const line = getDb()
    .prepare('SELECT s FROM sync_signed WHERE library_id = ? AND seq = ?')
    .get(libraryId, pin.seq)
  if (!line || sHash(String(line.s)) !== pin.hash) return
  for (const page of ownPageNames(libraryId)) {
    const path = pagePath(device.deviceId, page)
    try {
      await writeToFolder(ctx, path, ownPage(libraryId, page)!, 'replace')
    } catch (error) {
      if (!(error instanceof LocationError)) throw error
    }
  }
}

/** Takes over what the other copy has made and this one lacks. Gives all that it has changed. */
export async function takeOtherCopy(ctx: PassContext, me: ListedDevice): Promise<ItemKey[]> {
  const changed = new Map<string, ItemKey>()
  for (const { path } of await ctx.location!.list(`${PAGES_DIR}/${me.device.deviceId}/`)) {
    const lines = PAGE_FILE_RE.test(path) ? await linesOfPage(ctx, path) : null
    const foreign = (lines ?? []).filter((line) => isForeign(ctx, line))
    let next = 0
    const step = () => {
      const line = foreign[next++]
      const payload = line ? readLine(ctx, line) : 'closed'
      if (typeof payload === 'string' || payload.kind === 'ack') return next < foreign.length
      const { kind, id, row } = payload
      if (kind === 'preference') {
        // The settings of this copy stay, but its packs may be the other one's.
        if (id === 'packItems') keepReplacedPackItems(row.value)
        return next < foreign.length
      }
      changed.set(`${kind}:${id}`, { kind, id })
      applyOwn(ctx, me, line, payload)
      return next < foreign.length
    }
    while (applySlice(ctx, step)) await letOthersIn()
  }
  return [...changed.values()]
}

/** Signed with this computer's key, but not here. */
function isForeign({ libraryId, syncId, device }: PassContext, line: ChangeLine): boolean {
  const { deviceId, libraryId: lineLibraryId, seq } = line.h
  if (deviceId !== device.deviceId || lineLibraryId !== syncId) return false
  const own = getDb()
    .prepare('SELECT s FROM sync_signed WHERE library_id = ? AND seq = ?')
    .get(libraryId, seq)
  return own?.s !== line.s && verifyChange(line, device.signPublicKey)
}

function applyOwn(
  { libraryId }: PassContext,
  { member, device }: ListedDevice,
  { h: { ts } }: ChangeLine,
  payload: ChangePayload,
) {
  const { memberId } = member
  applyPayload(getDb(), libraryId, payload, {
    deviceId: device.deviceId,
    memberId,
    ownMember: true,
    selfMemberId: memberId,
    approvedIn: device.approvedIn,
    ts,
  })
}

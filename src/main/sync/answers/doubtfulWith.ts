import type { DoubtfulPc } from '../../../shared/schemas/sharing.ts'
import { knownPrivateOf, loadContext } from '../folder/context.ts'
import { findDevice } from '../members/record.ts'
import type { Viewpoint } from '../members/sharedKeys.ts'
import { doubtfulPcs } from '../records/doubtfulPcs.ts'
import { lostComputers } from '../store/lostComputers.ts'
import { pcNamer } from '../store/pcNames.ts'
import { loadChain } from '../store/records.ts'
import { viewpoint, viewpoints } from '../store/viewpoints.ts'

/**
 * The computers that may have to go with one that is removed, since they came in with keys that it has too. One
 * of this person's own goes from all their libraries.
 */
export function doubtfulWith(libraryId: string, deviceId: string): DoubtfulPc[] {
  const lost = new Set([...lostComputers(), deviceId])
  const found = placesOf(libraryId, deviceId, lost).flatMap(([id, view]) => {
    const ctx = loadContext(id)
    const pcs = pcNamer(id, view.chain.at(-1)!, knownPrivateOf(ctx), ctx.device.deviceId)
    return doubtfulPcs(view)
      .filter(({ voucher }) => voucher?.voucherDeviceId !== deviceId)
      .map((pc): [string, string] => [pc.deviceId, pcs.label(pc.deviceId)])
  })
  return [...new Map(found)].map(([id, pc]) => ({ deviceId: id, pc }))
}

function placesOf(
  libraryId: string,
  deviceId: string,
  lost: ReadonlySet<string>,
): [string, Viewpoint][] {
  const own = viewpoints(lost)
  const isOwn = own.get(libraryId)?.member.devices.some((device) => device.deviceId === deviceId)
  if (isOwn) return [...own]
  const chain = loadChain(libraryId)
  const listed = chain.length > 0 ? findDevice(chain.at(-1)!, deviceId) : null
  if (!listed) return []
  return [[libraryId, { ...viewpoint(chain, listed), device: null, lost }]]
}

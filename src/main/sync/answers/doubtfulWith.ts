import type { DoubtfulPc } from '../../../shared/schemas/sharing.ts'
import { knownPrivateOf, loadContext } from '../folder/context.ts'
import { deviceIsActive, findDevice } from '../members/record.ts'
import type { Viewpoint } from '../members/sharedKeys.ts'
import { doubtfulPcs } from '../records/doubtfulPcs.ts'
import { nameNote } from '../records/pcsOfOneName.ts'
import { lostComputers } from '../store/lostComputers.ts'
import { pcNamer } from '../store/pcNames.ts'
import { loadChain } from '../store/records.ts'
import { viewpoint, viewpoints } from '../store/viewpoints.ts'

/**
 * The computers that may have to go with one that is removed: those that it has `vouched` for, and those that came
 * in with keys that it has too. One of this person's own goes from all their libraries.
 */
export function doubtfulWith(
  libraryId: string,
  deviceId: string,
  vouched: readonly string[],
): DoubtfulPc[] {
  const lost = new Set([...lostComputers(), deviceId])
  const places = placesOf(libraryId, deviceId, lost)
  const found = places.flatMap(([id, view]) => {
    const ctx = loadContext(id)
    const pcs = pcNamer(id, view.chain.at(-1)!, knownPrivateOf(ctx), ctx.device.deviceId)
    const letIn = view.member.devices.filter(
      (pc) =>
        vouched.includes(pc.deviceId) && pc !== view.device && deviceIsActive(view.member, pc),
    )
    return [...letIn, ...doubtfulPcs(view)].map((pc): [string, string] => [
      pc.deviceId,
      pcs.label(pc.deviceId),
    ])
  })
  return [...new Map(found)].map(([id, pc]) => ({ deviceId: id, pc, note: nameNote(id, places) }))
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

import type { MemberListRecord } from '../format/records.ts'
import { deviceIsActive, findDevice, type ListedDevice } from '../members/record.ts'
import { isOwnLibrary, isSurelyTheirs, type Viewpoint } from '../members/sharedKeys.ts'
import { heldDeviceId } from './deviceKeys.ts'
import { knownComputers } from './knownComputers.ts'
import { lostComputers } from './lostComputers.ts'
import { loadChain } from './records.ts'
import { listSyncRows } from './syncRow.ts'

/** How this computer sees its person's others in a library. */
export function viewpoint(chain: readonly MemberListRecord[], me: ListedDevice): Viewpoint {
  const lost = lostComputers()
  return { chain, ...me, lost, known: knownAtHome(lost) }
}

/** The same for each library that it is in, by their ids. */
export function viewpoints(lost = lostComputers()): Map<string, Viewpoint> {
  return viewsOf(lost, knownAtHome(lost))
}

function viewsOf(lost: ReadonlySet<string>, known: ReadonlySet<string>): Map<string, Viewpoint> {
  const own = heldDeviceId()
  const found = new Map<string, Viewpoint>()
  for (const { library_id: libraryId } of listSyncRows()) {
    const chain = loadChain(libraryId)
    const me = own && chain.length > 0 ? findDevice(chain.at(-1)!, own) : null
    if (me && deviceIsActive(me.member, me.device)) {
      found.set(libraryId, { chain, lost, known, ...me })
    }
  }
  return found
}

/** Those that the person has let into a library of their own, or has said to be theirs. */
function knownAtHome(lost: ReadonlySet<string>): ReadonlySet<string> {
  const known = knownComputers()
  const homes = [...viewsOf(lost, known).values()].filter(isOwnLibrary)
  const letIn = homes.flatMap((home) =>
    home.member.devices.filter((device) => isSurelyTheirs(home, device)),
  )
  return new Set([...known, ...letIn.map(({ deviceId }) => deviceId)])
}

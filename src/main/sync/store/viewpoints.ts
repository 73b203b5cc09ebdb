import type { MemberListRecord } from '../format/records.ts'
import { deviceIsActive, findDevice, type ListedDevice } from '../members/record.ts'
import type { Viewpoint } from '../members/sharedKeys.ts'
import { heldDeviceId } from './deviceKeys.ts'
import { knownComputers, presentAtNewKeys } from './knownComputers.ts'
import { lostComputers } from './lostComputers.ts'
import { loadChain } from './records.ts'
import { listSyncRows } from './syncRow.ts'

/** How this computer sees its person's others in a library. */
export function viewpoint(chain: readonly MemberListRecord[], me: ListedDevice): Viewpoint {
  return {
    chain,
    ...me,
    lost: lostComputers(),
    known: knownComputers(),
    present: presentAtNewKeys(),
  }
}

/** The same for each library that it is in, by their ids. */
export function viewpoints(lost = lostComputers()): Map<string, Viewpoint> {
  const own = heldDeviceId()
  const [known, present] = [knownComputers(), presentAtNewKeys()]
  const found = new Map<string, Viewpoint>()
  for (const { library_id: libraryId } of listSyncRows()) {
    const chain = loadChain(libraryId)
    const me = own && chain.length > 0 ? findDevice(chain.at(-1)!, own) : null
    if (me && deviceIsActive(me.member, me.device)) {
      found.set(libraryId, { chain, lost, known, present, ...me })
    }
  }
  return found
}

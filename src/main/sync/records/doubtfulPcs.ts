import type { DeviceEntry } from '../format/records.ts'
import { deviceIsActive } from '../members/record.ts'
import { isOfOwn, isSurelyTheirs, type Viewpoint } from '../members/sharedKeys.ts'

/**
 * Computers that came into a library with the person's keys, and that nothing else proves to be theirs: a thief
 * could have brought them in the same way. Only the person can tell, and is asked about each.
 */
export function doubtfulPcs(view: Viewpoint): DeviceEntry[] {
  return othersIn(view).filter(
    (other) => !view.known.has(other.deviceId) && !isSurelyTheirs(view, other),
  )
}

/**
 * Those that get no new keys because only somebody else's list calls them the person's. The computer that has brought
 * the present keys into the library asks about them, and no other one.
 */
export function pcsWithoutKeys(view: Viewpoint): DeviceEntry[] {
  const { member, device } = view
  if (device?.certificate?.personId !== member.identity.personId) return []
  return othersIn(view).filter((other) => !isOfOwn(view, other))
}

const othersIn = ({ member, device, lost }: Viewpoint) =>
  member.devices.filter(
    (other) =>
      other.deviceId !== device?.deviceId &&
      deviceIsActive(member, other) &&
      !lost.has(other.deviceId),
  )

import type { DeviceEntry } from '../format/records.ts'
import { deviceIsActive } from '../members/record.ts'
import { isOfOwn, isSurelyTheirs, type Viewpoint } from '../members/sharedKeys.ts'

/**
 * Computers that came into a library with the person's keys, and that nothing else proves to be theirs: a thief
 * could have brought them in the same way, or whoever owns a team. Only the person can tell, and is asked about each.
 */
export function doubtfulPcs(view: Viewpoint): DeviceEntry[] {
  const { member, device, lost, known } = view
  return member.devices.filter(
    (other) =>
      other.deviceId !== device?.deviceId &&
      deviceIsActive(member, other) &&
      !lost.has(other.deviceId) &&
      !(
        (known.has(other.deviceId) || isSurelyTheirs(view, other)) &&
        // Of somebody else's computers, this one has nothing else to go by.
        (device === null || isOfOwn(view, other))
      ),
  )
}

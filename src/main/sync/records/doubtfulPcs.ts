import type { DeviceEntry } from '../format/records.ts'
import { deviceIsActive } from '../members/record.ts'
import { isOwnLibrary, isSurelyTheirs, type Viewpoint } from '../members/sharedKeys.ts'
import { viewpoints } from '../store/viewpoints.ts'

/**
 * Computers that came into a library with the person's keys, and that nothing else proves to be theirs: a thief
 * could have brought them in the same way. Only the person can tell, and is asked about each. Those that they
 * have let into a library of their own themselves need no question.
 */
export function doubtfulPcs(view: Viewpoint): DeviceEntry[] {
  const { member, device, lost, known } = view
  const doubtful = member.devices.filter(
    (other) =>
      other.deviceId !== device?.deviceId &&
      deviceIsActive(member, other) &&
      !lost.has(other.deviceId) &&
      !known.has(other.deviceId) &&
      !isSurelyTheirs(view, other),
  )
  if (doubtful.length === 0 || !device) return doubtful
  const own = [...viewpoints(lost).values()].filter(isOwnLibrary)
  return doubtful.filter(
    ({ deviceId }) =>
      !own.some((home) =>
        home.member.devices.some(
          (other) => other.deviceId === deviceId && isSurelyTheirs(home, other),
        ),
      ),
  )
}

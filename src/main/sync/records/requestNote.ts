/** The names in a request, which only the library's own computers can read. */

import { isPlainObject } from '../../../shared/isPlainObject.ts'
import { getDb } from '../../storage/database.ts'
import { readDevice } from '../../storage/device.ts'
import { getProfile } from '../../storage/identity.ts'
import { canonicalBytes } from '../format/canonical.ts'
import { fromB64, openSealed, sealTo } from '../format/crypto.ts'
import type { DeviceKeys } from '../format/ids.ts'
import { readJson } from '../format/readJson.ts'
import type { MemberListRecord } from '../format/records.ts'
import type { FolderRequest } from '../format/requests.ts'
import { deviceIsActive } from '../members/record.ts'
import { cleanPcName } from '../store/pcNames.ts'

type RequestNote = {
  /** What the person called the computer; null for one that was never named. */
  deviceName: string | null
  name: string | null
}

/** `name` is what the person wants to be called there, if not as in the profile. */
export function requestNoteFor(
  head: MemberListRecord | null,
  name?: string,
): Record<string, string> | null {
  if (!head) return null
  const deviceName = readDevice(getDb()).device_name
  return sealRequestNote(head, {
    deviceName,
    name: cleanPcName(name) ?? cleanPcName(getProfile().displayName),
  })
}

/** Null on a computer for which nothing was sealed. */
export function openRequestNote(request: FolderRequest, device: DeviceKeys): RequestNote | null {
  const note: unknown = 'note' in request ? request.note : null
  if (!isPlainObject(note) || !Object.hasOwn(note, device.deviceId)) return null
  const opened = openSealed(note[device.deviceId], device)
  const names = opened && readJson(opened)
  if (!isPlainObject(names)) return null
  return { deviceName: cleanPcName(names.deviceName), name: cleanPcName(names.name) }
}

function sealRequestNote(head: MemberListRecord, note: RequestNote): Record<string, string> {
  const bytes = canonicalBytes(note)
  const active = head.members.flatMap((member) =>
    member.devices.filter((device) => deviceIsActive(member, device)),
  )
  return Object.fromEntries(
    active.map(({ deviceId, encryptionPublicKey }) => [
      deviceId,
      sealTo(bytes, fromB64(encryptionPublicKey)),
    ]),
  )
}

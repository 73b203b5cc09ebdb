import { readsTheSame } from '../../../shared/text/readingKey.ts'
import { decryptPrivate } from '../members/privatePart.ts'
import type { Viewpoint } from '../members/sharedKeys.ts'
import { heldDeviceId } from '../store/deviceKeys.ts'
import { pcLabel, pcNamer } from '../store/pcNames.ts'
import { loadEpochKeys } from '../store/records.ts'
import { viewpoints } from '../store/viewpoints.ts'
import { SYNC_MESSAGES } from '../texts/messages.ts'

/** What asks whether a computer is the person's says so, too. */
export function withNameNote(message: string, deviceId: string): string {
  const note = nameNote(deviceId)
  return note ? `${message} ${note}` : message
}

/**
 * A thief can call a computer like one of the person's. Where another one has its name, this says how to tell them
 * apart; else null.
 */
export function nameNote(
  deviceId: string,
  places: Iterable<[string, Viewpoint]> = viewpoints(),
): string | null {
  // Without a chosen name, it may be called otherwise in each library.
  const names = new Map<string, string>()
  for (const [libraryId, { chain, member }] of places) {
    const head = chain.at(-1)!
    const key = loadEpochKeys(libraryId).get(head.keyring.epoch)
    const pcs = pcNamer(libraryId, head, key ? decryptPrivate(head, key) : null, heldDeviceId()!)
    for (const { deviceId: id } of member.devices) names.getOrInsertComputed(id, pcs.name)
  }
  const own = names.get(deviceId)
  const same = [...names].filter(([, name]) => own && readsTheSame(name, own))
  if (same.length < 2) return null
  return SYNC_MESSAGES.pcsOfOneName({ pcs: same.map(([id, name]) => pcLabel(id, name)).sort() })
}

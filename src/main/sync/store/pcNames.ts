/** What computers are called: as their people named them, else after the person. */

import { approvalCode } from '../../../shared/approvalCode.ts'
import { cutText } from '../../../shared/cutText.ts'
import { getDb } from '../../storage/database.ts'
import { readDevice } from '../../storage/device.ts'
import type { MemberListRecord, RecordPrivate } from '../format/records.ts'
import { displayName } from '../members/privatePart.ts'

const MAX_NAME = 80

/** Signs that nobody sees, and that could turn around the words behind the name, such as an approval code. */
const HIDDEN = /[\p{Cc}\u202A-\u202E\u2066-\u2069]/gu

/** Null for what leaves no name. */
export function cleanPcName(value: unknown): string | null {
  if (typeof value !== 'string') return null
  const name = value.toWellFormed().replace(HIDDEN, ' ').replace(/\s+/g, ' ').trim()
  return cutText(name, MAX_NAME) || null
}

/** `position` is the computer's place among the person's, from 0. */
export function defaultPcName(person: string, position: number): string {
  return position > 0 ? `${person}’s computer ${position + 1}` : `${person}’s computer`
}

/** Tells computers of one name apart. */
export function pcLabel(deviceId: string, name: string): string {
  return `${shortCode(deviceId)} - ${name}`
}

function shortCode(deviceId: string): string {
  return approvalCode(deviceId).slice(0, 4)
}

/** The names that the others announced, by device id; null for one that has none. */
export function sentPcNames(libraryId: string, db = getDb()): Map<string, string | null> {
  const rows = db
    .prepare('SELECT device_id, name FROM sync_device_names WHERE library_id = ?')
    .all(libraryId) as { device_id: string; name: string | null }[]
  return new Map(rows.map((row) => [row.device_id, row.name]))
}

/** An older announcement that arrives late changes nothing. */
export function rememberPcName(
  libraryId: string,
  deviceId: string,
  name: string | null,
  ts: string,
  db = getDb(),
) {
  db.prepare(`
    INSERT INTO sync_device_names (library_id, device_id, name, ts) VALUES (?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET name = excluded.name, ts = excluded.ts
    WHERE excluded.ts >= ts`).run(libraryId, deviceId, name, ts)
}

export type PcNamer = { name: (deviceId: string) => string; label: (deviceId: string) => string }

/** `deviceId` is this computer, which is named by its own profile alone. */
export function pcNamer(
  libraryId: string,
  head: MemberListRecord | null,
  privatePart: RecordPrivate | null,
  deviceId: string,
): PcNamer {
  const db = getDb()
  const chosen = sentPcNames(libraryId, db)
  chosen.set(deviceId, readDevice(db).device_name)
  const defaults = new Map(
    (head?.members ?? []).flatMap((member) => {
      const person = displayName(privatePart, member.memberId)
      return member.devices.map(
        (device, position) => [device.deviceId, defaultPcName(person, position)] as const,
      )
    }),
  )
  const name = (id: string) => chosen.get(id) ?? defaults.get(id) ?? 'A new computer'
  return { name, label: (id) => pcLabel(id, name(id)) }
}

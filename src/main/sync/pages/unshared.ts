/**
 * What lies on this computer alone, since it was removed from a library before the others had it, or the
 * library was deleted for everyone.
 */

import { getDb } from '../../storage/database.ts'
import { readSetting, writeSetting } from '../../storage/settingRows.ts'
import type { MemberListRecord } from '../format/records.ts'
import { boundaryOf } from '../members/authority.ts'
import type { ListedDevice } from '../members/record.ts'
import { isOwnDeviceId } from '../store/deviceId.ts'
import { loadChain } from '../store/records.ts'

export type UnsharedItem = { id: string; name: string }

/** This computer in a member list, by the last keys that it had there. */
function ownEntry(list: MemberListRecord): ListedDevice | undefined {
  return list.members
    .flatMap((member) => member.devices.map((device) => ({ member, device })))
    .filter(({ device }) => isOwnDeviceId(device.deviceId))
    .reduce<ListedDevice | undefined>(
      (last, next) => (last && last.device.approvedIn > next.device.approvedIn ? last : next),
      undefined,
    )
}

/** The version that removed this computer, as long as it counts; null while it is in. */
function removal(libraryId: string): MemberListRecord | null {
  const chain = loadChain(libraryId)
  const head = chain.at(-1)
  const listed = head && ownEntry(head)
  const version = listed ? (listed.device.revokedIn ?? listed.member.removedIn) : null
  return version === null ? null : chain[version - 1]
}

/**
 * Each by itself or with what it belongs to: what waits, and what was written behind the last line that the
 * others take. Empty once the person has copies. `ending` is the version that put this computer out, or
 * deleted the library.
 */
export function unsharedItems(
  libraryId: string,
  ending: MemberListRecord | null = null,
): UnsharedItem[] {
  const removed = removal(libraryId)
  const last = ending ?? removed
  const copied = readSetting(copiedSetting(libraryId))
  if (!last || [last, removed].some((version) => version && markOf(version) === copied)) return []
  const own = ownEntry(last)
  const taken = (own && boundaryOf(last, own.device.deviceId)?.seq) ?? 0
  return getDb()
    .prepare(`
      WITH changed AS (
        SELECT kind, item_id AS id FROM sync_outbox WHERE library_id = :library
        UNION SELECT kind, item_id FROM sync_signed WHERE library_id = :library AND seq > :taken),
      owners AS (
        SELECT id FROM changed WHERE kind IN ('block', 'prompt', 'folder', 'variable')
        UNION SELECT entity_id FROM notes WHERE id IN (SELECT id FROM changed WHERE kind = 'note')
        UNION SELECT entity_id FROM expected_outputs
          WHERE id IN (SELECT id FROM changed WHERE kind = 'expectedOutput')
        UNION SELECT prompt_id FROM prompt_files
          WHERE id IN (SELECT id FROM changed WHERE kind = 'skillFile')),
      whole AS (
        SELECT coalesce(blocks.scoped_to_prompt_id, owners.id) AS id
        FROM owners LEFT JOIN blocks ON blocks.id = owners.id)
      SELECT id, name FROM (
        SELECT id, name FROM prompts WHERE workspace_id = :library AND deleted_at IS NULL
        UNION ALL SELECT id, name FROM blocks WHERE workspace_id = :library AND deleted_at IS NULL
        UNION ALL SELECT id, name FROM variables WHERE workspace_id = :library
        UNION ALL SELECT id, name FROM folders WHERE workspace_id = :library)
      WHERE id IN (SELECT id FROM whole) ORDER BY name`)
    .all({ library: libraryId, taken }) as UnsharedItem[]
}

/** Being removed once more, after coming back, is another matter. */
export function noteCopied(libraryId: string, ending = removal(libraryId)) {
  writeSetting(copiedSetting(libraryId), ending && markOf(ending))
}

/** Whether a library that was deleted for everyone has left something in the person's own one. */
export function hasLeftCopies(libraryId: string): boolean {
  return readSetting(copiedSetting(libraryId)) === DELETION
}

const DELETION = 'deletion'

function markOf({ closed, version }: MemberListRecord): number | string {
  return closed ? DELETION : version
}

const copiedSetting = (libraryId: string) => `internal:unsharedCopied:${libraryId}`

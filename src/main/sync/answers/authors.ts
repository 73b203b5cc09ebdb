/** Who is behind the ids that items carry. */

import type { EntityType } from '../../../shared/items.ts'
import type { Author, AuthorDirectory, Raters } from '../../../shared/schemas/sharing.ts'
import { ITEM_TABLES } from '../../library/itemState.ts'
import { getDb } from '../../storage/database.ts'
import { getProfile } from '../../storage/identity.ts'
import { isLibraryVisible } from '../../storage/libraries.ts'
import { pcLabel } from '../store/pcNames.ts'
import { loadChain } from '../store/records.ts'
import { listSyncRows } from '../store/syncRow.ts'
import { membersOf } from './members.ts'

/** Whoever has left a library stays in it: their changes keep an author. */
export function getAuthorDirectory(): AuthorDirectory {
  const { deviceId, displayName, deviceName } = getProfile()
  const pc = pcLabel(deviceId, deviceName)
  const directory: AuthorDirectory = {
    thisDevice: { deviceId, name: displayName, verified: false, thisDevice: true, pc },
    libraries: {},
    resets: [],
  }
  for (const { library_id: libraryId } of listSyncRows()) {
    if (!isLibraryVisible(libraryId)) continue
    const members = membersOf(libraryId)
    directory.libraries[libraryId] = Object.fromEntries(
      members.flatMap((member) =>
        member.devices.map((device): [string, Author] => [
          device.deviceId,
          {
            name: device.thisDevice ? displayName : member.name,
            verified: device.certified,
            thisDevice: device.thisDevice,
            pc: device.pc,
          },
        ]),
      ),
    )
    const names = new Map(members.map(({ memberId, name }) => [memberId, name]))
    directory.resets.push(...resetsOf(libraryId, names))
  }
  return directory
}

/** Members whose keys were replaced: from then on, their new computers prove who they are. */
function resetsOf(
  libraryId: string,
  names: ReadonlyMap<string, string>,
): AuthorDirectory['resets'] {
  const chain = loadChain(libraryId)
  return (chain.at(-1)?.members ?? []).flatMap(
    ({ memberId, identity, formerIdentities, devices }) => {
      const at = chain[identity.since - 1]?.createdAt
      if (formerIdentities.length === 0 || at === undefined) return []
      const deviceIds = devices.map(({ deviceId }) => deviceId)
      return [{ libraryId, memberId, name: names.get(memberId) ?? 'A member', at, deviceIds }]
    },
  )
}

/** Who rated a block or prompt; null when there is none that the caller may see. */
export function getRaters(type: EntityType, id: string): Raters | null {
  const db = getDb()
  const item = db
    .prepare(
      `SELECT workspace_id, rating FROM ${ITEM_TABLES[type]} WHERE id = ? AND deleted_at IS NULL`,
    )
    .get(id)
  const libraryId = String(item?.workspace_id)
  if (!item || !isLibraryVisible(libraryId)) return null
  const names = new Map(membersOf(libraryId).map(({ memberId, name }) => [memberId, name]))
  const raters = db
    .prepare(
      `SELECT member_id AS memberId FROM item_ratings
      WHERE entity_type = ? AND entity_id = ? AND library_id = ?`,
    )
    .all(type, id, libraryId)
    .map(({ memberId }) => names.get(String(memberId)) ?? 'A former member')
  return { names: raters.sort((a, b) => a.localeCompare(b)), you: item.rating !== null }
}

/**
 * The libraries at a glance, and who is behind the ids that items carry. Every library is kept
 * on this computer alone: nobody else can have changed or rated anything.
 */

import type { EntityType, Library } from '../../shared/items.ts'
import type { LibrariesOverview, LibraryOverviewEntry } from '../../shared/schemas/libraries.ts'
import type { AuthorDirectory, Raters } from '../../shared/schemas/sharing.ts'
import { getDb } from '../storage/database.ts'
import { getProfile } from '../storage/identity.ts'
import { isLibraryVisible, listLibraries } from '../storage/libraries.ts'
import { ITEM_TABLES } from './itemState.ts'

export function getLibrariesOverview(): LibrariesOverview {
  const visible = listLibraries().filter(({ id }) => isLibraryVisible(id))
  return { libraries: visible.map(unsharedEntry) }
}

function unsharedEntry(library: Library): LibraryOverviewEntry {
  const isOwnTeam = library.kind === 'team' && library.role === 'owner'
  const primaryOwnerName = isOwnTeam ? getProfile().displayName : null
  return { library, sync: null, changes: 0, primaryOwnerName }
}

export function getAuthorDirectory(): AuthorDirectory {
  const { deviceId, displayName, deviceName } = getProfile()
  const pc = `${deviceId.slice(0, 4).toUpperCase()} - ${deviceName}`
  return {
    thisDevice: { deviceId, name: displayName, verified: false, thisDevice: true, pc },
    libraries: {},
    resets: [],
  }
}

/** Who rated a block or prompt; null when there is none that the caller may see. */
export function getRaters(type: EntityType, id: string): Raters | null {
  const item = getDb()
    .prepare(
      `SELECT workspace_id, rating FROM ${ITEM_TABLES[type]} WHERE id = ? AND deleted_at IS NULL`,
    )
    .get(id)
  if (!item || !isLibraryVisible(String(item.workspace_id))) return null
  return { names: [], you: item.rating !== null }
}

/** All libraries at a glance. The window asks for it every few seconds. */

import type { Library } from '../../../shared/items.ts'
import type { LibrariesOverview, LibraryOverviewEntry } from '../../../shared/schemas/libraries.ts'
import { getDb } from '../../storage/database.ts'
import { getProfile } from '../../storage/identity.ts'
import { isLibraryVisible, listLibraries } from '../../storage/libraries.ts'
import { displayName } from '../members/privatePart.ts'
import { loadChain } from '../store/records.ts'
import { getSyncRow } from '../store/syncRow.ts'
import { getSyncStatus, namesIn } from './syncStatus.ts'

export function getLibrariesOverview(): LibrariesOverview {
  return {
    libraries: listLibraries()
      .filter(({ id }) => isLibraryVisible(id))
      .map(overviewOf),
  }
}

export function overviewOf(library: Library): LibraryOverviewEntry {
  const { id, kind, role, location } = library
  if (location === null || !getSyncRow(id)) {
    const isOwnTeam = kind === 'team' && role === 'owner'
    const primaryOwnerName = isOwnTeam ? getProfile().displayName : null
    return { library, sync: null, changes: aiAppChangeCount(id), primaryOwnerName }
  }
  const sync = getSyncStatus(id)
  const changes = changeCount(id, sync.headVersion) + aiAppChangeCount(id)
  return { library, sync, changes, primaryOwnerName: kind === 'team' ? primaryOwnerOf(id) : null }
}

function primaryOwnerOf(libraryId: string): string | null {
  const head = loadChain(libraryId).at(-1)
  return head ? displayName(namesIn(libraryId, head), head.primaryOwner) : null
}

/** Grows with every change of another computer, and with every change of the member list. */
function changeCount(libraryId: string, headVersion: number): number {
  const row = getDb()
    .prepare('SELECT total(last_seq) AS applied FROM sync_applied WHERE library_id = ?')
    .get(libraryId)
  return Number(row!.applied) + headVersion
}

/** Moves whenever an AI app has changed something, which the window learns from nobody else. */
function aiAppChangeCount(libraryId: string): number {
  const row = getDb()
    .prepare('SELECT total(count) AS count FROM ai_app_changes WHERE library_id = ?')
    .get(libraryId)
  return Number(row!.count)
}

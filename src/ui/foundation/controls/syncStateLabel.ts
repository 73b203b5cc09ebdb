import type { LibraryOverviewEntry } from '../../../shared/schemas/libraries.ts'

const LABELS = {
  synced: 'Up to date',
  syncing: 'Syncing',
  offline: 'Can’t reach the library folder',
  attention: 'Needs your attention',
}

export function syncStateLabel(entry: LibraryOverviewEntry): string {
  const { library, sync } = entry
  if (!library.location || !sync) return 'Only on this computer'
  if (sync.waitingForApproval) return 'Waiting for approval'
  return isLeftOut(entry) ? 'Not syncing' : LABELS[sync.state]
}

/** This computer was declined or removed: nothing is amiss in the folder, but nothing syncs either. */
export function isLeftOut({ sync }: LibraryOverviewEntry): boolean {
  return sync?.member === false && !sync.waitingForApproval && sync.state === 'synced'
}

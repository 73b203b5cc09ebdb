import type { LibraryOverviewEntry } from '../../../shared/schemas/libraries.ts'

const LABELS = {
  synced: 'Up to date',
  syncing: 'Syncing',
  offline: 'Can’t reach the library folder',
  attention: 'Needs your attention',
}

export function syncStateLabel({ library, sync }: LibraryOverviewEntry): string {
  if (!library.location || !sync) return 'Only on this computer'
  return sync.waitingForApproval ? 'Waiting for approval' : LABELS[sync.state]
}

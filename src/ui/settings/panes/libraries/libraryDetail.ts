import type { LibraryOverviewEntry } from '../../../../shared/schemas/libraries.ts'
import { syncStateLabel } from '../../../foundation/controls/syncStateLabel.ts'

const ROLES = { owner: 'an owner', editor: 'an editor', reader: 'a reader' }

/** What stands under a library's name; `code` is there to be compared with another screen. */
export function libraryDetail(entry: LibraryOverviewEntry): { text: string; code?: string } {
  const { library, sync, primaryOwnerName } = entry
  const isSyncing = Boolean(library.location && sync)
  const state = syncStateLabel(entry)
  if (sync?.waitingForApproval) {
    const text = `Waiting for approval · this computer is ${sync.pc ?? ''}, approval code`
    return { text, code: sync.approvalCode ?? '' }
  }
  if (isSyncing && sync?.member === false) {
    return { text: `${state} · this computer isn’t in it` }
  }
  if (library.kind === 'personal') {
    return { text: isSyncing ? `Syncs to your other computers · ${state}` : state }
  }
  const isPrimary = isSyncing ? sync?.primary : library.role === 'owner'
  if (isPrimary) return { text: `${state} · you’re the primary owner` }
  return {
    text: primaryOwnerName
      ? `${state} · primary owner: ${primaryOwnerName}`
      : `${state} · you’re ${ROLES[library.role]}`,
  }
}

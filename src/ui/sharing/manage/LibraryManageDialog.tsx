import type { LibraryOverviewEntry } from '../../../shared/schemas/libraries.ts'
import { LibrarySyncIndicator } from '../../foundation/controls/LibrarySyncIndicator.tsx'
import { RowStatus } from '../../foundation/settings/RowStatus.tsx'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { PROVIDER_NAMES, providerOf } from '../folders/folderLabels.ts'
import { InviteLine } from '../InviteLine.tsx'
import { SharingDialog } from '../SharingDialog.tsx'
import { FilesSection } from './FilesSection.tsx'
import { DeleteForEveryone, StopSyncing, TakeOff } from './LeavingSections.tsx'
import { MembersSection } from './MembersSection.tsx'
import { Section } from './Section.tsx'
import { SettingsSection } from './SettingsSection.tsx'
import { AttentionSection, SyncSection } from './SyncSection.tsx'
import { useManagedLibrary } from './useManagedLibrary.ts'

interface LibraryManageDialogProps {
  libraryId: string
  onClose: () => void
}

/** Everything that a person can do to one of their libraries. */
export function LibraryManageDialog({ libraryId, onClose }: LibraryManageDialogProps) {
  const { entries } = useLibraries()
  const entry = entries.find(({ library }) => library.id === libraryId)
  if (entry) return <ManageDialog entry={entry} onClose={onClose} />
  return (
    <SharingDialog
      title="Library"
      description="This library isn’t on this computer any more."
      onClose={onClose}
      closesOutside
    />
  )
}

function ManageDialog({ entry, onClose }: { entry: LibraryOverviewEntry; onClose: () => void }) {
  const managed = useManagedLibrary(entry)
  const { library, isTeam, isPrimary, isApproving, syncing, message } = managed
  const isOwner = library.role === 'owner'
  // Who isn't in it can't even read the names.
  const isIn = entry.sync?.member !== false
  return (
    <SharingDialog
      title={
        <span className="flex items-center gap-2">
          {library.name}
          {isTeam && <LibrarySyncIndicator entry={entry} />}
        </span>
      }
      description={standingText(entry, isPrimary)}
      onClose={onClose}
      closesOutside
      className="max-w-160"
    >
      <SyncSection managed={managed} />
      <AttentionSection entry={entry} />
      {isTeam && syncing && isPrimary && (
        <Section title="Invite people" guides={['approve-device']}>
          <p className="text-text-2">
            Share the folder with them in {PROVIDER_NAMES[providerOf(library.location ?? '')]},
            letting them make changes, then send them this invite. You’ll approve them from
            Notifications.
          </p>
          <InviteLine libraryId={library.id} />
        </Section>
      )}
      {isIn && <MembersSection managed={managed} />}
      {isTeam && isIn && <SettingsSection managed={managed} />}
      {isTeam && isOwner && <FilesSection managed={managed} />}
      <StopSyncing managed={managed} />
      {isTeam && <TakeOff managed={managed} onDone={onClose} />}
      {isTeam && syncing && isPrimary && isApproving && (
        <DeleteForEveryone managed={managed} onDone={onClose} />
      )}
      {/* In sight from everywhere, until the next action. Empty, it takes no room, not even a gap. */}
      <div className="sticky -bottom-5 -mx-5 -mt-5 rounded-b-dialog bg-raised px-5 has-[p]:mt-0 has-[p]:-mb-5 has-[p]:border-t has-[p]:pb-4">
        <RowStatus message={message} />
      </div>
    </SharingDialog>
  )
}

const ROLE_TEXTS = { owner: 'an owner', editor: 'an editor', reader: 'a reader' }

function standingText(
  { library, sync, primaryOwnerName }: LibraryOverviewEntry,
  isPrimary: boolean,
) {
  if (sync?.waitingForApproval) return 'This computer is waiting for approval.'
  if (sync?.member === false) {
    return library.kind === 'team'
      ? 'This computer isn’t in this library. To ask again, choose “Join a team library” in Settings.'
      : 'This computer isn’t in this library. To ask again, stop syncing here, then choose “Join from another computer”.'
  }
  const own =
    library.kind === 'team'
      ? `You’re ${ROLE_TEXTS[library.role]}${isPrimary ? ' and the primary owner' : ''}.`
      : 'Your personal library.'
  const others = primaryOwnerName && !isPrimary ? ` The primary owner is ${primaryOwnerName}.` : ''
  return own + others
}

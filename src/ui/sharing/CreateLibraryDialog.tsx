import { useState } from 'react'
import type { Library } from '../../shared/items.ts'
import type { RecoveryKit } from '../../shared/schemas/kits.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { Input } from '../foundation/controls/Input.tsx'
import { Label } from '../foundation/controls/Label.tsx'
import { Message } from '../foundation/controls/Message.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { useLibraryDialogs } from '../foundation/state/useLibraryDialogs.tsx'
import { FolderPicker } from './folders/FolderPicker.tsx'
import {
  folderName,
  isThereAlready,
  libraryFolderName,
  PROVIDER_NAMES,
  providerOf,
} from './folders/folderLabels.ts'
import { KeepLocalCopyNote } from './folders/KeepLocalCopyNote.tsx'
import { InviteLine } from './InviteLine.tsx'
import { RecoveryKitStep } from './kits/RecoveryKitStep.tsx'
import { DialogButtons, SharingDialog } from './SharingDialog.tsx'
import { useChange } from './useChange.ts'

/** A new team library: its name, a kit the first time, its folder, and the invite. */
export function CreateLibraryDialog({ onClose }: { onClose: () => void }) {
  const { refresh } = useLibraries()
  const { open } = useLibraryDialogs()
  const [name, setName] = useState('')
  const [library, setLibrary] = useState<Library | null>(null)
  const [kit, setKit] = useState<RecoveryKit | null>(null)
  const [folder, setFolder] = useState<string | null>(null)
  const [isShared, setShared] = useState(false)
  const { change, running, problem } = useChange(folder)

  function create() {
    if (!name.trim() || running) return
    void change({
      send: () => apiClient.libraries.create(name.trim()),
      async keep(library) {
        const kit = await apiClient.identity.takePendingKit()
        setLibrary(library)
        setKit(kit)
      },
      follow: refresh,
    })
  }
  function share(library: Library, location: string) {
    void change({
      send: () => apiClient.libraries.connect(library.id, location, { createFolder: true }),
      keep: () => setShared(true),
      follow: async () => {
        await apiClient.sync.now()
        await refresh()
      },
    })
  }
  /** The one that was just made has nothing in it. */
  function joinOther(library: Library) {
    void change({
      send: () => apiClient.libraries.remove(library.id),
      keep: () => open({ kind: 'join' }),
      follow: refresh,
    })
  }

  const frame = { onClose, problem }
  if (!library) {
    return (
      <SharingDialog
        {...frame}
        onSubmit={create}
        title="Create a team library"
        description="A team library is shared through a folder in the cloud storage your team already uses. You approve each computer that joins, and every edit is signed and checked."
      >
        <div className="flex flex-col gap-1.5">
          <Label htmlFor="new-library-name">Name</Label>
          <Input
            id="new-library-name"
            autoFocus
            autoComplete="off"
            maxLength={120}
            value={name}
            onChange={(event) => setName(event.target.value)}
          />
        </div>
        <DialogButtons guides={['team-libraries']}>
          <Button type="submit" busy={running} disabled={!name.trim()}>
            Create
          </Button>
        </DialogButtons>
      </SharingDialog>
    )
  }
  if (kit) {
    return (
      <SharingDialog {...frame} title="Save your recovery kit">
        <RecoveryKitStep kit={kit} reason="team" onDone={() => setKit(null)} />
      </SharingDialog>
    )
  }
  if (!isShared || !folder) {
    const makes = libraryFolderName(library.name)
    const hasOther = isThereAlready(makes, folder)
    return (
      <SharingDialog
        {...frame}
        title="Create a team library"
        description="Choose where in your cloud storage (OneDrive, SharePoint, Google Drive or Dropbox), or on a network drive, Brindlewick should make the library’s folder. You’ll share that folder with your team. Brindlewick keeps the library there, locked so only approved computers can read it."
      >
        <FolderPicker
          autoFocus
          value={folder}
          onChange={setFolder}
          title="Choose where to make the library’s folder"
          makes={makes}
          disabled={running}
        />
        {hasOther && (
          <Message
            kind="warning"
            action={
              <Button
                key={folder}
                autoFocus
                size="row"
                disabled={running}
                onClick={() => joinOther(library)}
              >
                Join it
              </Button>
            }
          >
            “{makes}” is here already. If that’s your team’s library, join it with its invite.
          </Message>
        )}
        <KeepLocalCopyNote path={folder} />
        <DialogButtons>
          <Button variant="outline" disabled={running} onClick={onClose}>
            Not now
          </Button>
          <Button
            key={folder}
            autoFocus={folder !== null && !hasOther}
            variant={folder && !hasOther ? 'default' : 'outline'}
            busy={running}
            disabled={!folder}
            onClick={() => folder && share(library, folder)}
          >
            Share through this folder
          </Button>
        </DialogButtons>
      </SharingDialog>
    )
  }
  return (
    <SharingDialog {...frame} title={`Invite people to ${library.name}`}>
      <ol className="flex list-decimal flex-col gap-4 pl-5 marker:text-text-2">
        <li>
          Share “{folderName(folder)}” with each person in {PROVIDER_NAMES[providerOf(folder)]}, and
          let them make changes.
        </li>
        <li>
          Send them this invite. They paste it in Settings → Libraries & sharing → Join a team
          library.
          <div className="mt-2">
            <InviteLine libraryId={library.id} filled />
          </div>
        </li>
        <li>
          When they ask to join, you’ll see it in Notifications. Call them and check the approval
          code on their screen matches yours before you approve.
        </li>
      </ol>
      <DialogButtons guides={['approve-device']}>
        <Button variant="outline" onClick={onClose}>
          Done
        </Button>
      </DialogButtons>
    </SharingDialog>
  )
}

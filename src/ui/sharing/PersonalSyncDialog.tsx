/*
 * Leads a person through syncing the personal library over a folder, either by making that folder
 * on a first computer or by asking to be added from another one. The chosen path goes to `start`
 * or `add`, and what comes back is kept in state. That state, together with the current library
 * entries, decides which screen is returned. The screens are tested in a fixed order, and the form
 * comes last, when none of the others applies.
 */
import { useState } from 'react'
import { PERSONAL_LIBRARY_ID } from '../../shared/items.ts'
import type { RecoveryKit } from '../../shared/schemas/kits.ts'
import type { JoinAnswer } from '../../shared/schemas/sharing.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { Message } from '../foundation/controls/Message.tsx'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useLibraries } from '../foundation/state/useLibraries.tsx'
import { useLibraryDialogs } from '../foundation/state/useLibraryDialogs.tsx'
import { ApprovalCode } from './ApprovalCode.tsx'
import { FolderPicker } from './folders/FolderPicker.tsx'
import { isThereAlready, libraryFolderName } from './folders/folderLabels.ts'
import { KeepLocalCopyNote } from './folders/KeepLocalCopyNote.tsx'
import { hasSavedKit } from './kits/hasSavedKit.ts'
import { RecoveryKitDialog } from './kits/RecoveryKitDialog.tsx'
import { RecoveryKitStep } from './kits/RecoveryKitStep.tsx'
import { DialogButtons, SharingDialog } from './SharingDialog.tsx'
import { declinedIn } from './standing.ts'
import { useCatchUp } from './useCatchUp.ts'
import { useChange } from './useChange.ts'

interface PersonalSyncDialogProps {
  /** On the first computer it starts; the others are added. */
  mode: 'start' | 'add'
  onClose: () => void
}

/** The personal library on several of a person's own computers. */
export function PersonalSyncDialog({ mode, onClose }: PersonalSyncDialogProps) {
  const { entries, identity } = useLibraries()
  const { blocks, prompts } = useAppData()
  const { open } = useLibraryDialogs()
  const catchUp = useCatchUp()
  // Starting makes one; the text stays as it is meanwhile.
  const [hadKit] = useState(hasSavedKit(identity))
  const [folder, setFolder] = useState<string | null>(null)
  const [isConnected, setConnected] = useState(false)
  /** "ask": App Lock has its password typed before it hands one over. */
  const [kit, setKit] = useState<RecoveryKit | 'ask' | null>(null)
  const [joined, setJoined] = useState<JoinAnswer | null>(null)
  const { change, running, problem } = useChange(folder)

  // Undefined while no entry has this id. The folder name then falls back to the one for
  // “Personal”.
  const personal = entries.find(({ library }) => library.id === PERSONAL_LIBRARY_ID)
  const makes = libraryFolderName(personal?.library.name ?? 'Personal')
  const starts = mode === 'start'
  // Takes a path that goes on after the name as a sign of an earlier folder. With “Brindlewick -
  // Personal” (22 characters), “/x/Brindlewick - Personal 2” counts, as 3 + 22 is less than 27;
  // “/x/Brindlewick - Personal” does not, as 25 is its full length.
  const hasOther = starts && isThereAlready(makes, folder)
  const hasOwnItems = [...blocks, ...prompts].some((it) => it.libraryId === PERSONAL_LIBRARY_ID)
  const title = starts
    ? 'Use your personal library on your other computers'
    : 'Add this computer to your personal library'

  // `location` is the place that was chosen, and the library's own folder is made there, hence
  // `createFolder`.
  function start(location: string) {
    void change({
      send: () =>
        apiClient.libraries.connect(PERSONAL_LIBRARY_ID, location, { createFolder: true }),
      async keep() {
        // The kit is fetched before any state is set, so if this call fails, neither the kit
        // screen nor the connected one appears.
        const kit = await apiClient.identity.takePendingKit()
        setConnected(true)
        // A pending kit is shown whether or not one was saved before. Without one, “ask” is used
        // only if no kit had been saved when the dialog opened; otherwise null leads straight to
        // the connected screen.
        setKit(kit ?? (hadKit ? null : 'ask'))
      },
      follow: catchUp,
    })
  }
  // The whole answer is kept, because the waiting screen needs both its approval code and its
  // `pc`.
  function add(location: string) {
    void change({
      send: () => apiClient.libraries.join({ location, alreadyMember: true }),
      keep: setJoined,
      follow: catchUp,
    })
  }

  const frame = { onClose, problem }
  const close = (
    <DialogButtons>
      <Button autoFocus onClick={onClose}>
        Close
      </Button>
    </DialogButtons>
  )
  // The kit comes before `isConnected`, which is already true by now. Setting the kit to null
  // therefore uncovers the connected screen.
  if (kit === 'ask') return <RecoveryKitDialog mode="copy" onClose={() => setKit(null)} />
  if (kit) {
    return (
      <SharingDialog {...frame} title="Save your recovery kit">
        <RecoveryKitStep kit={kit} reason="personal-sync" onDone={() => setKit(null)} />
      </SharingDialog>
    )
  }
  // An answer alone only means that the request was sent. Once the entries show a member as well,
  // this replaces the approval code in the open dialog.
  if (joined && personal?.sync?.member) {
    return (
      <SharingDialog {...frame} title="This computer is added">
        <p role="status" className="text-text-2">
          Your personal library is syncing to this computer now.
        </p>
        {close}
      </SharingDialog>
    )
  }
  // Asked only after a request from this dialog, so an earlier decline can't hide the form.
  // Membership is tested first and wins over a decline.
  const declined = joined && declinedIn(entries, PERSONAL_LIBRARY_ID)
  if (declined) {
    return (
      <SharingDialog {...frame} title="Your request was declined">
        <p role="status">{declined}</p>
        {close}
      </SharingDialog>
    )
  }
  // Neither admitted nor declined yet: the code stays up until the entries say otherwise.
  if (joined) {
    return (
      <SharingDialog {...frame} title="Your approval code">
        <div data-join-waiting className="flex flex-col gap-4">
          <p className="text-text-2">Your other computer shows the same code in Notifications:</p>
          <ApprovalCode code={joined.approvalCode} pc={joined.pc} />
          <p className="text-text-2">
            Check they match, then approve it there. You can close this: the code stays in Settings
            → Libraries & sharing until this computer is approved, and then it starts syncing.
          </p>
        </div>
        {close}
      </SharingDialog>
    )
  }
  if (isConnected) {
    return (
      <SharingDialog {...frame} title={title}>
        <p className="text-text-2">
          Your personal library now syncs through that folder. On your other computer, go to
          Settings → Libraries & sharing and choose “Join from another computer”.
        </p>
        {close}
      </SharingDialog>
    )
  }
  // Both buttons keyed by `folder` are mounted again when the path changes, which lets `autoFocus`
  // act anew. The focus goes to “Join it” if an earlier folder was detected, and otherwise to the
  // main button. Only when starting does the picker get `makes`; when adding, the picked folder is
  // itself the one to sync through.
  return (
    <SharingDialog
      {...frame}
      title={title}
      description={
        starts
          ? 'Your personal library syncs through a folder only you use in your cloud storage. Choose where Brindlewick should make it. Nothing in the folder can be read without your computers, and every edit is signed and checked.'
          : `Choose the folder your personal library syncs through, “${makes}”, as it appears on this computer. Your other computer confirms this one is yours.`
      }
    >
      {starts && (
        <Message kind="warning">
          Your personal library can’t be recovered if you lose every computer and your recovery kit.{' '}
          {hadKit ? 'Keep your kit somewhere safe.' : 'You’ll save the kit next.'}
        </Message>
      )}
      {!starts && hasOwnItems && (
        <p className="text-text-2">
          The blocks and prompts that are on this computer already are added to it.
        </p>
      )}
      <FolderPicker
        value={folder}
        onChange={setFolder}
        title={starts ? 'Choose where to make the folder' : 'Choose the folder'}
        disabled={running}
        {...(starts && { makes })}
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
              onClick={() => open({ kind: 'personal-add' })}
            >
              Join it
            </Button>
          }
        >
          There is a personal library here already. If it’s yours, join it.
        </Message>
      )}
      <KeepLocalCopyNote path={folder} />
      {!starts && (
        <Button
          variant="ghost"
          size="sm"
          className="-ml-3 self-start text-accent"
          disabled={running}
          onClick={() => open({ kind: 'restore' })}
        >
          Lost your other computers? Restore with your recovery kit instead
        </Button>
      )}
      <DialogButtons guides={['second-pc']}>
        <Button
          key={folder}
          autoFocus={folder !== null && !hasOther}
          variant={folder && !hasOther ? 'default' : 'outline'}
          busy={running}
          disabled={!folder}
          onClick={() => folder && (starts ? start(folder) : add(folder))}
        >
          {starts ? 'Start syncing' : 'Ask to add this computer'}
        </Button>
      </DialogButtons>
    </SharingDialog>
  )
}

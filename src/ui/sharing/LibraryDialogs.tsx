/*
 * Turns the request held by `useLibraryDialogs` into the dialog on screen. The request's kind
 * picks the component, its other fields become props, and each component gets the same close.
 * Whether the dialog is open goes down through a context instead of props, so the frame inside
 * learns of a close while its content is still drawn.
 */
import {
  type LibraryDialogRequest,
  useLibraryDialogs,
} from '../foundation/state/useLibraryDialogs.tsx'
import { useLastShown } from '../foundation/useLastShown.ts'
import { CreateLibraryDialog } from './CreateLibraryDialog.tsx'
import { JoinLibraryDialog } from './JoinLibraryDialog.tsx'
import { RecoveryKitDialog } from './kits/RecoveryKitDialog.tsx'
import { RejoinWithKitDialog } from './kits/RejoinWithKitDialog.tsx'
import { RestoreWithKitDialog } from './kits/RestoreWithKitDialog.tsx'
import { ChooseListDialog } from './manage/ChooseListDialog.tsx'
import { LibraryManageDialog } from './manage/LibraryManageDialog.tsx'
import { PersonalSyncDialog } from './PersonalSyncDialog.tsx'
import { ReviewRequestDialog } from './requests/ReviewRequestDialog.tsx'
import { SharingDialogOpen } from './SharingDialog.tsx'

/** Draws the dialog on libraries that some screen has opened. */
export function LibraryDialogs() {
  const { dialog, close } = useLibraryDialogs()
  // `shown` is what gets drawn, since `dialog` is already null while a closed one fades out.
  // `round` serves as the key below: a new value mounts the dialog afresh, without the state of
  // the one before.
  const { shown, round } = useLastShown(dialog)
  if (!shown) return null
  return (
    <SharingDialogOpen value={dialog !== null}>
      <LibraryDialog key={round} request={shown} onClose={close} />
    </SharingDialogOpen>
  )
}

interface LibraryDialogProps {
  request: LibraryDialogRequest
  onClose: () => void
}

function LibraryDialog({ request, onClose }: LibraryDialogProps) {
  // There is no default, so a new kind of request needs its own case here, or nothing is drawn for
  // it.
  switch (request.kind) {
    case 'create':
      return <CreateLibraryDialog onClose={onClose} />
    case 'join':
      return <JoinLibraryDialog onClose={onClose} />
    case 'personal-sync':
      return <PersonalSyncDialog mode="start" onClose={onClose} />
    case 'personal-add':
      return <PersonalSyncDialog mode="add" onClose={onClose} />
    case 'restore':
      return <RestoreWithKitDialog onClose={onClose} />
    case 'rejoin-kit':
      return <RejoinWithKitDialog isCopied={request.isCopied} onClose={onClose} />
    case 'kit':
      return <RecoveryKitDialog mode={request.mode} made={request.kit} onClose={onClose} />
    case 'review':
      return <ReviewRequestDialog item={request.item} onClose={onClose} />
    case 'choose-list':
      return <ChooseListDialog libraryId={request.libraryId} onClose={onClose} />
    case 'manage':
      return <LibraryManageDialog libraryId={request.libraryId} onClose={onClose} />
  }
}

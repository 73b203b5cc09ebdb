import { apiClient } from '../../foundation/api/apiClient.ts'
import { useCatchUp } from '../useCatchUp.ts'
import { KitActionDialog } from './KitActionDialog.tsx'

interface RejoinWithKitDialogProps {
  isCopied: boolean
  onClose: () => void
}

/** The approving computer exists twice, or has lost its keys: it gets new ones. */
export function RejoinWithKitDialog({ isCopied, onClose }: RejoinWithKitDialogProps) {
  const catchUp = useCatchUp()
  return (
    <KitActionDialog
      title={isCopied ? 'Keep this copy' : 'Join again with this computer'}
      description="This computer approves changes to who is in your library, so only your recovery kit can approve it again."
      action={isCopied ? 'Keep this copy' : 'Join again'}
      send={(kit) => apiClient.identity.rejoin(kit)}
      onDone={onClose}
      follow={catchUp}
      onClose={onClose}
    >
      <p>
        {isCopied
          ? 'Open your recovery kit: this copy joins again with new keys and stays the approving computer. The other copy can’t change anything any more.'
          : 'Open your recovery kit: this computer joins again with new keys and stays the approving computer.'}
      </p>
    </KitActionDialog>
  )
}

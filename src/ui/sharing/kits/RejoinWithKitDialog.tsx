import { apiClient } from '../../foundation/api/apiClient.ts'
import { useCatchUp } from '../useCatchUp.ts'
import { KitActionDialog } from './KitActionDialog.tsx'

/** The approving computer exists twice: this copy of it gets new keys. */
export function RejoinWithKitDialog({ onClose }: { onClose: () => void }) {
  const catchUp = useCatchUp()
  return (
    <KitActionDialog
      title="Keep this copy"
      description="This computer approves changes to who is in your library, so only your recovery kit can approve it again."
      action="Keep this copy"
      send={(kit) => apiClient.identity.rejoin(kit)}
      onDone={onClose}
      follow={catchUp}
      onClose={onClose}
    >
      <p>
        Open your recovery kit: this copy joins again with new keys and stays the approving
        computer. The other copy can’t change anything any more.
      </p>
    </KitActionDialog>
  )
}

import { useState } from 'react'
import type { KitInput } from '../../../shared/schemas/kits.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { DialogButtons, SharingDialog } from '../SharingDialog.tsx'
import { useCatchUp } from '../useCatchUp.ts'
import { useChange } from '../useChange.ts'
import { KitInputFields } from './KitInputFields.tsx'

/** The approving computer exists twice: this copy of it gets new keys. */
export function RejoinWithKitDialog({ onClose }: { onClose: () => void }) {
  const catchUp = useCatchUp()
  const [kit, setKit] = useState<KitInput | null>(null)
  const { change, running, problem } = useChange()
  return (
    <SharingDialog
      title="Keep this copy"
      description="This computer approves changes to who is in your library, so only your recovery kit can approve it again."
      onClose={onClose}
      closesOutside
      locked={running}
      problem={problem}
    >
      <p>
        Open your recovery kit: this copy joins again with new keys and stays the approving
        computer. The other copy can’t change anything any more.
      </p>
      <KitInputFields onChange={setKit} disabled={running} />
      <DialogButtons guides={['primary-owner', 'recovery-kit']}>
        <Button variant="outline" disabled={running} onClick={onClose}>
          Cancel
        </Button>
        <Button
          variant={kit ? 'default' : 'outline'}
          busy={running}
          disabled={!kit}
          onClick={() =>
            kit &&
            change({ send: () => apiClient.identity.rejoin(kit), keep: onClose, follow: catchUp })
          }
        >
          Keep this copy
        </Button>
      </DialogButtons>
    </SharingDialog>
  )
}

import { useState } from 'react'
import type { Library } from '../../../shared/items.ts'
import type { KitInput } from '../../../shared/schemas/kits.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { KitInputFields } from '../kits/KitInputFields.tsx'
import { DialogButtons, SharingDialog } from '../SharingDialog.tsx'
import { useChange } from '../useChange.ts'

interface TakeApprovingDialogProps {
  library: Library
  approvingPc: string | null
  thisPc: string | null
  onClose: () => void
  onDone: () => void
}

/** Makes this computer the approving one where the old one is gone. */
export function TakeApprovingDialog(props: TakeApprovingDialogProps) {
  const { library, approvingPc, thisPc, onClose, onDone } = props
  const [kit, setKit] = useState<KitInput | null>(null)
  const { change, running, problem } = useChange()
  return (
    <SharingDialog
      title={`Make ${thisPc ?? 'this computer'} the approving computer`}
      description={library.name}
      onClose={onClose}
      closesOutside
      locked={running}
      problem={problem}
    >
      <p>
        Only for when {approvingPc ?? 'your approving computer'} is lost or broken. If you still
        have it, make this computer the approving computer from there instead: no recovery kit
        needed.
      </p>
      <p>
        Open your recovery kit to continue. If the old computer turns up later, it can’t change who
        is in the library any more.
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
            change({ send: () => apiClient.libraries.takeApproving(library.id, kit), keep: onDone })
          }
        >
          Make this the approving computer
        </Button>
      </DialogButtons>
    </SharingDialog>
  )
}

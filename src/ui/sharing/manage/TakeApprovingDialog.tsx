import type { Library } from '../../../shared/items.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { KitActionDialog } from '../kits/KitActionDialog.tsx'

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
  return (
    <KitActionDialog
      title={`Make ${thisPc ?? 'this computer'} the approving computer`}
      description={library.name}
      action="Make this the approving computer"
      send={(kit) => apiClient.libraries.takeApproving(library.id, kit)}
      onDone={onDone}
      onClose={onClose}
    >
      <p>
        Only for when {approvingPc ?? 'your approving computer'} is lost or broken. If you still
        have it, make this computer the approving computer from there instead: no recovery kit
        needed.
      </p>
      <p>
        Open your recovery kit to continue. If the old computer turns up later, it can’t change who
        is in the library any more. It still gets everything new until you remove it.
      </p>
    </KitActionDialog>
  )
}

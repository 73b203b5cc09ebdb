import { type ReactElement, useState } from 'react'
import { useLastShown } from '../../foundation/useLastShown.ts'
import type { RemoveRequest } from '../contracts.ts'
import { RemoveDialog } from './RemoveDialog.tsx'

interface DeleteOrArchiveDialog {
  /** Asks whether items are to be archived or deleted, and does it. */
  request: (request: RemoveRequest) => void
  /** For the screen to place among its views. */
  element: ReactElement | null
}

export function useDeleteOrArchiveDialog(): DeleteOrArchiveDialog {
  const [pending, setPending] = useState<RemoveRequest | null>(null)
  const { shown, round } = useLastShown(pending)
  return {
    request: setPending,
    element: shown && (
      <RemoveDialog
        key={round}
        request={shown}
        open={pending !== null}
        onClose={() => setPending(null)}
      />
    ),
  }
}

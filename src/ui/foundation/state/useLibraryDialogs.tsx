import { createContext, type ReactNode, useState } from 'react'
import type { RecoveryKit } from '../../../shared/schemas/kits.ts'
import type { NotificationItem } from '../../../shared/schemas/notifications.ts'
import { useRequired } from './useRequired.ts'

/** The dialogs that deal with shared libraries and the recovery kit. */
export type LibraryDialogRequest =
  | { kind: 'create' | 'join' | 'personal-sync' | 'personal-add' | 'restore' }
  /** A second copy of this computer is about, or it has lost its keys. */
  | { kind: 'rejoin-kit'; isCopied: boolean }
  /** With a kit that was just made, the dialog only has the person save it. */
  | { kind: 'kit'; mode: 'confirm' | 'copy' | 'stolen' | 'replace'; kit?: RecoveryKit }
  | { kind: 'review'; item: NotificationItem }
  | { kind: 'manage' | 'choose-list'; libraryId: string }

interface LibraryDialogs {
  /** The one that is open. */
  dialog: LibraryDialogRequest | null
  /** Takes the place of the one that is open. */
  open(dialog: LibraryDialogRequest): void
  close(): void
}

const LibraryDialogsContext = createContext<LibraryDialogs | null>(null)

export function useLibraryDialogs(): LibraryDialogs {
  return useRequired(LibraryDialogsContext, 'useLibraryDialogs', 'LibraryDialogsProvider')
}

export function LibraryDialogsProvider({ children }: { children: ReactNode }) {
  const [dialog, open] = useState<LibraryDialogRequest | null>(null)
  return (
    <LibraryDialogsContext value={{ dialog, open, close: () => open(null) }}>
      {children}
    </LibraryDialogsContext>
  )
}

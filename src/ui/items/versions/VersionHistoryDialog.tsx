import { History } from 'lucide-react'
import type { ReactNode } from 'react'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { useLastShown } from '../../foundation/useLastShown.ts'

interface VersionHistoryDialogProps<Item> {
  /** Null while the dialog is closed. */
  item: Item | null
  onClose: () => void
  description: string
  children: (item: Item) => ReactNode
}

/** The frame around the versions of a block or a prompt. */
export function VersionHistoryDialog<Item extends { name: string }>({
  item,
  onClose,
  description,
  children,
}: VersionHistoryDialogProps<Item>) {
  const { shown } = useLastShown(item)
  if (!shown) return null
  return (
    <Dialog open={item !== null} onOpenChange={onClose}>
      <DialogContent
        onOpenAutoFocus={(event) => {
          event.preventDefault()
          if (event.target instanceof HTMLElement) event.target.focus()
        }}
        className="max-h-[80dvh] max-w-2xl"
      >
        <DialogHeader>
          <DialogTitle>
            <History aria-hidden className="mr-2 inline-block align-[-0.15em] text-text-2" />
            Version history — {shown.name}
          </DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        {children(shown)}
      </DialogContent>
    </Dialog>
  )
}

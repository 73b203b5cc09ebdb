import { ArrowRight, Link } from 'lucide-react'
import type { ReactNode } from 'react'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'

interface UsedByFrameProps {
  open: boolean
  name: string
  description: ReactNode
  onClose: () => void
  /** All that uses it, in a `UserButton` each. */
  children: ReactNode
}

/** The dialog that tells where an item is used. */
export function UsedByFrame({ open, name, description, onClose, children }: UsedByFrameProps) {
  return (
    <Dialog open={open} onOpenChange={onClose}>
      <DialogContent className="max-h-[80dvh]">
        <DialogHeader>
          <DialogTitle>
            <Link aria-hidden className="mr-2 inline-block align-[-0.15em] text-text-2" />
            Used by — {name}
          </DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        {children}
      </DialogContent>
    </Dialog>
  )
}

interface UserButtonProps {
  name: string
  /** Beside the name. */
  badges?: ReactNode
  /** The lines under it. */
  children: ReactNode
  onOpen: () => void
}

/** Leads to something that uses the item. */
export function UserButton({ name, badges, children, onOpen }: UserButtonProps) {
  return (
    <button
      type="button"
      onClick={onOpen}
      className="-mx-2 flex w-[calc(100%+1rem)] items-center gap-2 rounded-row px-2 py-1 text-left hover:bg-hover"
    >
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-2">
          <span dir="auto" title={name} className="truncate font-medium">
            {name}
          </span>
          {badges}
        </span>
        {children}
      </span>
      <ArrowRight aria-hidden className="text-text-3" />
    </button>
  )
}

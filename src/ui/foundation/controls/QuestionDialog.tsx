import type { ReactNode } from 'react'
import { Button } from './Button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from './Dialog.tsx'
import { FieldError } from './FieldError.tsx'

interface QuestionDialogProps {
  open: boolean
  /** The question itself. */
  title: ReactNode
  children?: ReactNode
  /** The harmless answer, which Escape and a click outside give too. */
  cancelLabel?: string
  onCancel: () => void
  confirmLabel: string
  onConfirm: () => void
  /** False where the answer loses nothing: its button is then green. */
  harmful?: boolean
  busy?: boolean
  problem?: string
}

/** Asks before something that can't be taken back; the harmless answer has the focus. */
export function QuestionDialog({
  open,
  title,
  children,
  cancelLabel = 'Cancel',
  onCancel,
  confirmLabel,
  onConfirm,
  harmful = true,
  busy = false,
  problem = '',
}: QuestionDialogProps) {
  return (
    <Dialog open={open} onOpenChange={onCancel}>
      <DialogContent role="alertdialog" className="max-w-110">
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          {children && (
            <DialogDescription asChild>
              <div>{children}</div>
            </DialogDescription>
          )}
        </DialogHeader>
        <FieldError>{problem}</FieldError>
        <DialogFooter>
          <Button variant="outline" disabled={busy} onClick={onCancel}>
            {cancelLabel}
          </Button>
          <Button variant={harmful ? 'destructive' : 'default'} busy={busy} onClick={onConfirm}>
            {confirmLabel}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/*
 * Puts the preview form into a dialog with a title, an explanation and a Close button. It keeps no
 * state: the caller owns `open`, and the set and status go straight on to the form.
 */
import type { AiInstructionSet } from '../../../../../../shared/ai/instructions/instructionSet.ts'
import type { AiStatus } from '../../../../../../shared/ai/status.ts'
import { Button } from '../../../../../foundation/controls/Button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../../../../foundation/controls/Dialog.tsx'
import { PreviewForm } from './PreviewForm.tsx'

interface PreviewDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  /**
   * Has to be the saved set, since the description tells the reader that the preview uses saved
   * instructions.
   */
  set: AiInstructionSet
  status: AiStatus
}

/** Shows the very texts that a model would get. Nothing is sent. */
export function PreviewDialog({ open, onOpenChange, set, status }: PreviewDialogProps) {
  // The Close button reports through the same onOpenChange as the dialog itself, so the caller
  // handles closing in one place.
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-240">
        <DialogHeader>
          <DialogTitle>Preview what's sent</DialogTitle>
          <DialogDescription>
            Exactly what would be sent with your saved instructions. Choose one of your own items,
            or fill in the fields, to see the request for it.
          </DialogDescription>
        </DialogHeader>
        <PreviewForm set={set} status={status} />
        <DialogFooter>
          <Button variant="outline" onClick={() => onOpenChange(false)}>
            Close
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

import type { ComponentProps } from 'react'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { RuntimeValuesForm } from './RuntimeValuesForm.tsx'
import { VALUES_TITLE } from './valuesOwner.ts'

interface RuntimeValuesDialogProps extends ComponentProps<typeof RuntimeValuesForm> {
  /** It starts afresh with each (`useLastShown`). */
  round: number
  open: boolean
  /** What to do once the values are there, such as "copy". */
  then: string
}

/** Asks for the values of a text before it is used. */
export function RuntimeValuesDialog({ round, then, ...form }: RuntimeValuesDialogProps) {
  return (
    <Dialog key={round} open={form.open} onOpenChange={() => form.onClose(null)}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{VALUES_TITLE}</DialogTitle>
          <DialogDescription>
            Type a value for each one, then {then}. Press Enter to move to the next box.
          </DialogDescription>
        </DialogHeader>
        <RuntimeValuesForm {...form} />
      </DialogContent>
    </Dialog>
  )
}

import type { ComponentProps } from 'react'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { RuntimeValuesForm } from './RuntimeValuesForm.tsx'

interface RuntimeValuesDialogProps extends ComponentProps<typeof RuntimeValuesForm> {
  open: boolean
  /** What to do once the values are there, such as "copy". */
  then: string
}

/** Asks for the values of a text before it is used. */
export function RuntimeValuesDialog({ open, then, ...form }: RuntimeValuesDialogProps) {
  return (
    <Dialog open={open} onOpenChange={form.onCancel}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>Fill in your values</DialogTitle>
          <DialogDescription>
            Type a value for each one, then {then}. Press Enter to move to the next box.
          </DialogDescription>
        </DialogHeader>
        <RuntimeValuesForm {...form} />
      </DialogContent>
    </Dialog>
  )
}

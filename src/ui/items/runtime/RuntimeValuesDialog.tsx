import { type ComponentProps, useRef } from 'react'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { RuntimeValuesForm } from './RuntimeValuesForm.tsx'
import { useReturningValues, VALUES_TITLE, type ValuesOwner } from './useReturningValues.ts'

interface RuntimeValuesDialogProps
  extends Omit<
    ComponentProps<typeof RuntimeValuesForm>,
    'returned' | 'held' | 'keptFor' | 'formKey' | 'onDiscard'
  > {
  open: boolean
  /** What to do once the values are there, such as "copy". */
  then: string
  owner: ValuesOwner
  /** What the owner needs to ask for them once more. */
  again: unknown
}

/** Asks for the values of a text before it is used. `round` has it start afresh (`useLastShown`). */
export function RuntimeValuesDialog({
  round,
  ...dialog
}: RuntimeValuesDialogProps & { round: number }) {
  return <ValuesDialog key={round} {...dialog} />
}

function ValuesDialog({ open, then, owner, again, ...form }: RuntimeValuesDialogProps) {
  const values = useReturningValues(owner, again, form.onCancel, useRef(null))
  return (
    <Dialog open={open} onOpenChange={values.onCancel}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{VALUES_TITLE}</DialogTitle>
          <DialogDescription>
            Type a value for each one, then {then}. Press Enter to move to the next box.
          </DialogDescription>
        </DialogHeader>
        <RuntimeValuesForm {...form} {...values} />
      </DialogContent>
    </Dialog>
  )
}

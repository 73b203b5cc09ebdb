import { type ComponentProps, useRef } from 'react'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { useForgottenText } from '../../foundation/state/droppedText.ts'
import { RuntimeValuesForm } from './RuntimeValuesForm.tsx'
import {
  useReturningValues,
  VALUES_KEY,
  VALUES_TITLE,
  type ValuesPlace,
} from './useReturningValues.ts'

interface RuntimeValuesDialogProps
  extends Omit<ComponentProps<typeof RuntimeValuesForm>, 'returned' | 'held' | 'onDiscard'> {
  open: boolean
  /** What to do once the values are there, such as "copy". */
  then: string
  /** Does again what asked for them. */
  again: () => void
  place?: ValuesPlace
}

/** Asks for the values of a text before it is used. `round` has it start afresh (`useLastShown`). */
export function RuntimeValuesDialog({
  round,
  ...dialog
}: RuntimeValuesDialogProps & { round: number }) {
  // What was typed is offered also while it asks once more.
  useForgottenText(VALUES_KEY)
  return <ValuesDialog key={round} {...dialog} />
}

function ValuesDialog({ open, then, again, place, ...form }: RuntimeValuesDialogProps) {
  const values = useReturningValues(again, form.onCancel, useRef(null), place)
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

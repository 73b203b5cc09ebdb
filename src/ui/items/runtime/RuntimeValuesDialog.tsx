import { type ComponentProps, useEffect, useRef } from 'react'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import {
  droppedText,
  dropText,
  forgetDroppedText,
  useReturnedText,
} from '../../foundation/state/droppedText.ts'
import { RuntimeValuesForm } from './RuntimeValuesForm.tsx'
import { hasAnswers, type RuntimeFields } from './runtimeFields.ts'

const TITLE = 'Fill in your values'
const KEY = 'values'

interface RuntimeValuesDialogProps
  extends Omit<ComponentProps<typeof RuntimeValuesForm>, 'returned' | 'held'> {
  open: boolean
  /** What to do once the values are there, such as "copy". */
  then: string
  /** Does again what asked for them. */
  again: () => void
}

/** Asks for the values of a text before it is used. */
export function RuntimeValuesDialog({ open, then, again, ...form }: RuntimeValuesDialogProps) {
  const returned = useReturnedText<RuntimeFields>(KEY)
  const held = useRef<RuntimeFields>(null)
  // What asked for the values goes with it.
  useEffect(() => () => void (droppedText()?.key === KEY && forgetDroppedText()), [])

  function cancel() {
    if (held.current && hasAnswers(held.current)) {
      dropText({ key: KEY, held: held.current, what: `“${TITLE}”`, reopen: again })
    }
    form.onCancel()
  }

  return (
    <Dialog open={open} onOpenChange={cancel}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{TITLE}</DialogTitle>
          <DialogDescription>
            Type a value for each one, then {then}. Press Enter to move to the next box.
          </DialogDescription>
        </DialogHeader>
        <RuntimeValuesForm {...form} onCancel={cancel} returned={returned} held={held} />
      </DialogContent>
    </Dialog>
  )
}

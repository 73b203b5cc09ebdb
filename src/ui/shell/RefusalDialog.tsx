/*
 * Shows the current refusal from a store outside React as an alert dialog. Closing it in whatever
 * way calls forgetRefusal, and the dialog closes once the store has no refusal left.
 */
import { useSyncExternalStore } from 'react'
import { Button } from '../foundation/controls/Button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../foundation/controls/Dialog.tsx'
import { currentRefusal, forgetRefusal, onRefusal } from '../foundation/refusal.ts'
import { useLastShown } from '../foundation/useLastShown.ts'

/** Tells why something that was clicked has stayed as it was. */
export function RefusalDialog() {
  const refusal = useSyncExternalStore(onRefusal, currentRefusal)
  // Whether the dialog is open follows refusal, but its words come from shown, so they can outlast
  // the refusal while it closes.
  const { shown } = useLastShown(refusal)
  if (shown === null) return null
  return (
    <Dialog open={refusal !== null} onOpenChange={forgetRefusal}>
      <DialogContent role="alertdialog" className="max-w-110">
        <DialogHeader>
          <DialogTitle>
            {shown.isPartial ? 'Not everything was changed' : 'Nothing was changed'}
          </DialogTitle>
          <DialogDescription>{shown.reason}</DialogDescription>
        </DialogHeader>
        <DialogFooter>
          <Button variant="outline" onClick={forgetRefusal}>
            OK
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

import { useState } from 'react'
import { Button } from '../../foundation/controls/Button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'

/** Stands where a summary takes the place of the messages above it. */
export function EarlierSummaryNote({ text }: { text: string }) {
  const [isOpen, setOpen] = useState(false)
  return (
    <div className="flex items-center gap-3 text-caption text-text-3 before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line">
      <p>
        Earlier messages summarized ·{' '}
        <button
          type="button"
          className="cursor-pointer rounded-chip text-accent hover:underline"
          onClick={() => setOpen(true)}
        >
          Show summary
        </button>
      </p>
      <Dialog open={isOpen} onOpenChange={setOpen}>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>Summary of earlier messages</DialogTitle>
            <DialogDescription>
              The local model wrote this summary of the messages above the note. It is sent with
              each new message in place of them, so some detail may be lost.
            </DialogDescription>
          </DialogHeader>
          <p
            dir="auto"
            className="rounded-card border bg-chrome px-3 py-2.5 text-body wrap-anywhere whitespace-pre-wrap"
          >
            {text}
          </p>
          <DialogFooter>
            <Button variant="outline" onClick={() => setOpen(false)}>
              Close
            </Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
    </div>
  )
}

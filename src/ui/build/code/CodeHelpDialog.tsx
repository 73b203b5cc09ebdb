import { Check, Copy } from 'lucide-react'
import { Button } from '../../foundation/controls/Button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { useCopied } from '../../foundation/useCopied.ts'

const SAVE_TO_LIBRARY_SNIPPET = '"saveToBlocksLibrary": true'

interface CodeHelpDialogProps {
  open: boolean
  onClose: () => void
}

export function CodeHelpDialog({ open, onClose }: CodeHelpDialogProps) {
  const { copied, copyText } = useCopied()
  return (
    <Dialog open={open} onOpenChange={onClose}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>How this screen works</DialogTitle>
          <DialogDescription>What the IDs and settings below actually do.</DialogDescription>
        </DialogHeader>
        <div className="flex flex-col gap-3 text-text-2">
          <p>
            This lets you build a prompt by writing out its blocks directly, instead of dragging
            them into place in the Visual view. Most people won't need this — it's here for when you
            want more control over exactly what a prompt is made of.
          </p>
          <p>
            Each block in the list either points to a block you already have, or describes a brand
            new one. A block with an ID is pointing to one you already have. If it's one of your
            shared blocks, changing its wording here won't actually update that block — head to the
            Blocks screen for that. If it's embedded in this prompt, your changes do apply.
          </p>
          <div className="flex flex-col gap-1.5">
            <p>
              A block with no ID is a new one. By default it's embedded — saved just for this
              prompt, not added to your shared Blocks list. If you'd rather it become a real,
              reusable block, add this to it:
            </p>
            <div className="flex items-center justify-between rounded-field bg-press py-1 pr-1 pl-3">
              <code>{SAVE_TO_LIBRARY_SNIPPET}</code>
              <IconButton
                size="icon-row"
                label="Copy"
                onClick={() => copyText(SAVE_TO_LIBRARY_SNIPPET)}
              >
                {copied ? <Check aria-hidden /> : <Copy aria-hidden />}
              </IconButton>
            </div>
          </div>
          <p>
            This same setting also shows up on a block that already has an ID, telling you whether
            it's currently embedded or shared. You can flip an embedded one of yours to{' '}
            <code>true</code> to turn it into a real, reusable block. You can't flip a shared block
            to <code>false</code> — other prompts may already be using it, so Brindlewick shows an
            error instead of quietly embedding it.
          </p>
          <p>
            Saving either works or shows a clear error — but a block that points to the wrong thing
            (a real, valid ID, just not the one you meant) won't be caught automatically. Double
            check before saving over something important.
          </p>
        </div>
        <DialogFooter>
          <Button onClick={onClose}>Got it</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

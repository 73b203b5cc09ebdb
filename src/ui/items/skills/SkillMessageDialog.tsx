import { Button } from '../../foundation/controls/Button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'

export interface SkillMessageRequest {
  title: string
  messages: readonly string[]
  /** The words for going on all the same; null: these have to be mended first. */
  confirmLabel: string | null
  answer: (goesOn: boolean) => void
}

interface SkillMessageDialogProps extends SkillMessageRequest {
  open: boolean
}

/** What keeps a Skill from being copied, or is worth knowing before that. */
export function SkillMessageDialog({
  open,
  title,
  messages,
  confirmLabel,
  answer,
}: SkillMessageDialogProps) {
  return (
    <Dialog open={open} onOpenChange={() => answer(false)}>
      <DialogContent role="alertdialog">
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>
            {confirmLabel
              ? 'Nothing here stops it, but you may want to know before you go on.'
              : 'Fix these on the Skill, then try again.'}
          </DialogDescription>
        </DialogHeader>
        <ul className="flex max-h-[50dvh] list-disc flex-col gap-1.5 overflow-y-auto pl-5 wrap-anywhere">
          {messages.map((message, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a note may stand there twice
            <li key={index} className={confirmLabel ? 'text-ember' : 'text-danger'}>
              {message}
            </li>
          ))}
        </ul>
        <DialogFooter>
          <Button variant="outline" onClick={() => answer(false)}>
            {confirmLabel ? 'Cancel' : 'Close'}
          </Button>
          {confirmLabel && <Button onClick={() => answer(true)}>{confirmLabel}</Button>}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

import { BookOpen } from 'lucide-react'
import { guideUrl } from '../../../shared/help/addresses.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { OutsideLink } from '../../foundation/controls/OutsideLink.tsx'
import { CHAT_MEMORY } from '../texts/chatTexts.ts'

interface ChatMemoryDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
}

/** Explains what each message takes along, and where chats are kept. */
export function ChatMemoryDialog({ open, onOpenChange }: ChatMemoryDialogProps) {
  const { title, intro, sections, link } = CHAT_MEMORY
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{intro}</DialogDescription>
        </DialogHeader>
        {sections.map(({ heading, text }) => (
          <section key={heading} aria-label={heading}>
            <h3 className="font-strong">{heading}</h3>
            <p className="mt-0.5 text-pretty text-text-2">{text}</p>
          </section>
        ))}
        <OutsideLink
          href={guideUrl('chat')}
          data-help-external
          className="inline-flex items-center gap-1.5 self-start"
        >
          <BookOpen aria-hidden className="size-3.5" />
          {link}
        </OutsideLink>
        <DialogFooter>
          <Button variant="outline" onClick={() => onOpenChange(false)}>
            Close
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

import { useState } from 'react'
import { Button } from '../foundation/controls/Button.tsx'
import { CheckField } from '../foundation/controls/CheckField.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../foundation/controls/Dialog.tsx'
import { useLastShown } from '../foundation/useLastShown.ts'

export interface AssistNotice {
  providerLabel: string
  /** What is sent: a block, a prompt or a document. */
  subject: string
  answer: (isSent: boolean, isLastTime: boolean) => void
}

/** Asks before a text first leaves this computer. */
export function AssistNoticeDialog({ notice }: { notice: AssistNotice | null }) {
  const { shown, round } = useLastShown(notice)
  if (!shown) return null
  return (
    <Dialog open={notice !== null} onOpenChange={() => shown.answer(false, false)}>
      <NoticeContent key={round} notice={shown} />
    </Dialog>
  )
}

function NoticeContent({ notice: { providerLabel, subject, answer } }: { notice: AssistNotice }) {
  const [isLastTime, setLastTime] = useState(false)
  return (
    <DialogContent className="max-w-110">
      <DialogHeader>
        <DialogTitle>Before you use AI assist</DialogTitle>
        <DialogDescription>
          {`AI assist sends this ${subject}'s text and your instruction to ${providerLabel}. It only sends when you ask. You can remove your key in Settings → AI & connected apps.`}
        </DialogDescription>
      </DialogHeader>
      <CheckField label="Don't show this again" checked={isLastTime} onChange={setLastTime} />
      <DialogFooter>
        <Button variant="outline" onClick={() => answer(false, false)}>
          Cancel
        </Button>
        <Button onClick={() => answer(true, isLastTime)}>Send</Button>
      </DialogFooter>
    </DialogContent>
  )
}

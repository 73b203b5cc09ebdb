import { useState } from 'react'
import { AI_PROVIDERS, type AiProviderId, LOCAL_AI_PROVIDER } from '../../shared/ai/providers.ts'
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
  provider: AiProviderId
  /** The person's default, which isn't set up here. */
  insteadOf: AiProviderId | null
  /** What is sent: a block, a prompt, a document, or a whole chat. */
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

function NoticeContent({ notice }: { notice: AssistNotice }) {
  const { provider, insteadOf, subject, answer } = notice
  const [isLastTime, setLastTime] = useState(false)
  const { label } = AI_PROVIDERS[provider]
  const isChat = subject === 'chat'
  const sends = isChat
    ? `This chat would go to ${label}. You can choose another model above the chat.`
    : `AI assist sends this ${subject}'s text and your instruction to ${label}. It only sends when you ask. You can remove your key in Settings → AI & connected apps.`
  return (
    <DialogContent className="max-w-110">
      <DialogHeader>
        <DialogTitle>{isChat ? `Send to ${label}?` : 'Before you use AI assist'}</DialogTitle>
        <DialogDescription>
          {insteadOf && `${notSetUpSentence(insteadOf)} `}
          {sends}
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

function notSetUpSentence(provider: AiProviderId): string {
  const missing = provider === LOCAL_AI_PROVIDER ? "isn't downloaded" : "isn't set up"
  return `Your default, ${AI_PROVIDERS[provider].label}, ${missing} on this computer.`
}

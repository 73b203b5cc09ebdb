import type { AiModelChoice } from '../../assist/models/modelChoice.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../foundation/controls/Dialog.tsx'
import { useLastShown } from '../../foundation/useLastShown.ts'
import type { OpenChat } from '../session/useChatSession.ts'
import { providerSwitchQuestion } from '../texts/chatTexts.ts'

interface SwitchQuestionProps {
  chat: OpenChat
  /** What the person picked; null while nothing is asked. */
  choice: AiModelChoice | null
  onClose: () => void
}

/** Asks before a conversation goes to another provider. */
export function SwitchQuestion({ chat, choice, onClose }: SwitchQuestionProps) {
  const { shown } = useLastShown(choice)
  if (!shown) return null
  const { session, messages, provider } = chat
  const answered = messages.flatMap((message) => message.provider ?? [])
  const earlier = answered.length > 0 ? answered : [provider]
  const { title, text } = providerSwitchQuestion(shown.provider, earlier)
  const switchProvider = () => session.setProvider(shown.provider, shown.model)
  return (
    <Dialog open={choice !== null} onOpenChange={onClose}>
      <DialogContent role="alertdialog" className="max-w-120">
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{text}</DialogDescription>
        </DialogHeader>
        <DialogFooter>
          <Button variant="outline" onClick={onClose}>
            Cancel
          </Button>
          <Button
            variant="outline"
            onClick={() => {
              onClose()
              void session.select(null)
              void switchProvider()
            }}
          >
            New chat
          </Button>
          <Button
            onClick={() => {
              onClose()
              void switchProvider()
            }}
          >
            Switch
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

import { RotateCw } from 'lucide-react'
import { Button } from '../foundation/controls/Button.tsx'
import { Message } from '../foundation/controls/Message.tsx'

interface UnreadTextProps {
  what: 'prompt' | 'document' | 'Skill'
  /** Undefined: the stored text is damaged, and another try gives the same. */
  onRetry?: (() => void) | undefined
}

/** Stands in place of a text that couldn't be read. */
export function UnreadText({ what, onRetry }: UnreadTextProps) {
  if (!onRetry) {
    return (
      <Message kind="problem">
        This {what}’s text is damaged and can’t be read. Its version history may still have it.
      </Message>
    )
  }
  return (
    <Message
      kind="problem"
      action={
        <Button variant="outline" size="row" onClick={onRetry}>
          <RotateCw aria-hidden />
          Try again
        </Button>
      }
    >
      This {what} couldn't be read.
    </Message>
  )
}

import { Message } from '../foundation/controls/Message.tsx'
import { RetryMessage } from '../foundation/controls/RetryMessage.tsx'

interface UnreadTextProps {
  what: 'prompt' | 'document' | 'Skill'
  /** Undefined: the stored text is damaged, and another try gives the same. */
  onRetry?: (() => void) | undefined
}

/** Stands in place of a text that couldn't be read. */
export function UnreadText({ what, onRetry }: UnreadTextProps) {
  if (onRetry) return <RetryMessage onRetry={onRetry}>This {what} couldn't be read.</RetryMessage>
  return (
    <Message kind="problem">
      This {what}’s text is damaged and can’t be read. Its version history may still have it.
    </Message>
  )
}

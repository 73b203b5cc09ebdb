import type { Prompt } from '../../../shared/items.ts'
import { Message } from '../../foundation/controls/Message.tsx'

interface ReplacesNoteProps {
  what?: 'text' | 'prompt'
  className?: string
}

/** An AI app or another computer has written what is being edited here. */
export function ReplacesNote({ what = 'text', className }: ReplacesNoteProps) {
  return (
    <Message kind="warning" className={className}>
      This {what} was changed meanwhile. Saving puts yours in its place; the other one stays in the
      version history.
    </Message>
  )
}

/** Whether saving would replace what somebody else has written since the item was opened or saved. */
export function isOvertaken(
  opened: Prompt | null,
  /** As the list has it, which may be older: it is read again after a save. */
  listed: Prompt | null | undefined,
): boolean {
  if (!opened || !listed || listed.updatedAt <= opened.updatedAt) return false
  return contentOf(opened) !== contentOf(listed)
}

function contentOf({ staticText, blockRefs, promptIds, promptSteps }: Prompt): string {
  return JSON.stringify([staticText, blockRefs, promptIds, promptSteps])
}

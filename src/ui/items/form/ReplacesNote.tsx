import { Message } from '../../foundation/controls/Message.tsx'

interface ReplacesNoteProps {
  /** A variable has no versions. */
  what?: 'text' | 'prompt' | 'variable'
  className?: string
}

/** An AI app or another computer has written what is being edited here. */
export function ReplacesNote({ what = 'text', className }: ReplacesNoteProps) {
  return (
    <Message kind="warning" className={className}>
      This {what} was changed meanwhile. Saving puts yours in its place
      {what !== 'variable' && '; the other one stays in the version history'}.
    </Message>
  )
}

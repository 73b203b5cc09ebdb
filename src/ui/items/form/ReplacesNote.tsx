import { Message } from '../../foundation/controls/Message.tsx'

/** An AI app or another computer has written the text that is being edited here. */
export function ReplacesNote({ className }: { className?: string }) {
  return (
    <Message kind="warning" className={className}>
      This text was changed meanwhile. Saving puts yours in its place; the other one stays in the
      version history.
    </Message>
  )
}

/*
 * Shows a notice with two choices, to take the new built-in text or keep the present one, and
 * leaves the storing to its callbacks.
 */
import type { ReactNode } from 'react'
import { Button } from '../../../../foundation/controls/Button.tsx'
import { Message } from '../../../../foundation/controls/Message.tsx'

interface NewerDefaultProps {
  text: string
  /**
   * Disables both choices while a save runs. The children aren't affected, so a caller must
   * disable its own button if it needs that.
   */
  isBusy: boolean
  onUse: () => void
  onKeep: () => void
  /** A further button, before the others. */
  children?: ReactNode
}

/** The built-in text changed after the person had written their own. */
export function NewerDefault({ text, isBusy, onUse, onKeep, children }: NewerDefaultProps) {
  return (
    <Message
      kind="info"
      className="mt-2.5"
      action={
        <>
          {children}
          <Button variant="outline" size="row" disabled={isBusy} onClick={onUse}>
            Use the new default
          </Button>
          <Button variant="outline" size="row" disabled={isBusy} onClick={onKeep}>
            Keep mine
          </Button>
        </>
      }
    >
      {text}
    </Message>
  )
}

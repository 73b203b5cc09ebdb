import { Check } from 'lucide-react'
import { Button } from '../../foundation/controls/Button.tsx'
import { Hint } from '../../foundation/controls/Tooltip.tsx'

interface ApplyButtonProps {
  disabled: boolean
  busy: boolean
  /** Why it is disabled, where that isn't plain. */
  whyDisabled?: string | undefined
  /** Nothing else on the screen tells that it is. */
  justSaved: boolean
  onClick: () => void
}

/** Saves, and stays in the form. */
export function ApplyButton({ whyDisabled, justSaved, ...props }: ApplyButtonProps) {
  return (
    <Hint text={whyDisabled ?? 'Save and keep working here'}>
      {/* Whoever writes a text goes on in it. Other boxes hand over what was typed when they are left. */}
      <Button
        variant="outline"
        size="sm"
        onMouseDown={(event) => {
          if (document.activeElement?.matches('textarea, [contenteditable]')) event.preventDefault()
        }}
        {...props}
      >
        <span className={justSaved ? 'opacity-0' : undefined}>Apply</span>
        {justSaved && <Check aria-hidden className="absolute text-accent" />}
      </Button>
    </Hint>
  )
}

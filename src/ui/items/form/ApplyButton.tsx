import { Check } from 'lucide-react'
import { Button } from '../../foundation/controls/Button.tsx'
import { Hint } from '../../foundation/controls/Tooltip.tsx'

interface ApplyButtonProps {
  disabled: boolean
  busy: boolean
  title?: string | undefined
  /** Nothing else on the screen tells that it is. */
  justSaved: boolean
  onClick: () => void
}

/** Saves, and stays in the form. */
export function ApplyButton({ justSaved, ...props }: ApplyButtonProps) {
  return (
    <Hint text="Save and keep working here">
      <Button variant="outline" size="sm" {...props}>
        <span className={justSaved ? 'opacity-0' : undefined}>Apply</span>
        {justSaved && <Check aria-hidden className="absolute text-accent" />}
      </Button>
    </Hint>
  )
}

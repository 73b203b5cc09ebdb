import { Checkbox } from '../../foundation/controls/Checkbox.tsx'

interface CardChoiceProps {
  label: string
  hint?: string | undefined
  checked: boolean
  onChange: (checked: boolean) => void
}

/** A check box at the foot of a card. */
export function CardChoice({ label, hint, checked, onChange }: CardChoiceProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the check box in it is the control
    <label title={hint} className="flex items-center gap-2 text-small text-text-2">
      <Checkbox checked={checked} onCheckedChange={onChange} />
      {label}
    </label>
  )
}

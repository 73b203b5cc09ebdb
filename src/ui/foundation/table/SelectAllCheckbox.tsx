import { Checkbox } from '../controls/Checkbox.tsx'

interface SelectAllCheckboxProps {
  allSelected: boolean
  someSelected: boolean
  onToggle: () => void
  label?: string
  disabled?: boolean
}

export function SelectAllCheckbox({
  allSelected,
  someSelected,
  onToggle,
  label = 'Select all',
  disabled = false,
}: SelectAllCheckboxProps) {
  return (
    <Checkbox
      aria-label={label}
      checked={allSelected || (someSelected && 'indeterminate')}
      onCheckedChange={onToggle}
      disabled={disabled}
    />
  )
}

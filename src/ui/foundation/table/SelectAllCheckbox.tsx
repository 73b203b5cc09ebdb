import { Checkbox } from '../controls/Checkbox.tsx'

interface SelectAllCheckboxProps {
  allSelected: boolean
  someSelected: boolean
  onToggle: () => void
  label?: string
  disabled?: boolean
  className?: string | undefined
}

export function SelectAllCheckbox({
  allSelected,
  someSelected,
  onToggle,
  label = 'Select all',
  disabled = false,
  className,
}: SelectAllCheckboxProps) {
  return (
    <Checkbox
      aria-label={label}
      checked={allSelected || (someSelected && 'indeterminate')}
      onCheckedChange={onToggle}
      disabled={disabled}
      className={className}
    />
  )
}

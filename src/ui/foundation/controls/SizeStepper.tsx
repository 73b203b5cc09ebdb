import { Minus, Plus } from 'lucide-react'
import { IconButton } from './IconButton.tsx'
import { Label } from './Label.tsx'
import { LimitInput } from './LimitInput.tsx'

interface SizeStepperProps {
  id: string
  label: string
  /** What the buttons make smaller and larger: "width". */
  noun: string
  value: number
  min: number
  max: number
  disabled?: boolean
  onChange: (value: number) => unknown
}

/** A small number, a step at a time or typed. */
export function SizeStepper({
  id,
  label,
  noun,
  value,
  min,
  max,
  disabled = false,
  onChange,
}: SizeStepperProps) {
  return (
    <div className="flex items-center gap-1">
      <Label htmlFor={id} className="mr-auto">
        {label}
      </Label>
      <IconButton
        label={`Decrease ${noun}`}
        size="icon-row"
        disabled={disabled || value <= min}
        onClick={() => onChange(value - 1)}
      >
        <Minus aria-hidden />
      </IconButton>
      <LimitInput
        id={id}
        value={value}
        min={min}
        max={max}
        commitOnDone
        disabled={disabled}
        onCommit={onChange}
        className="h-7 w-10 [appearance:textfield] px-1 text-center [&::-webkit-inner-spin-button]:hidden"
      />
      <IconButton
        label={`Increase ${noun}`}
        size="icon-row"
        disabled={disabled || value >= max}
        onClick={() => onChange(value + 1)}
      >
        <Plus aria-hidden />
      </IconButton>
    </div>
  )
}

import { Minus, Plus } from 'lucide-react'
import { useState } from 'react'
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
  /** What it gives is awaited: until then the new number shows, and the next step starts there. */
  onChange: (value: number) => unknown
}

/** A small number, a step at a time or typed. */
export function SizeStepper({ id, label, noun, value, min, max, onChange }: SizeStepperProps) {
  const [sent, setSent] = useState<{ number: number } | null>(null)
  const shown = sent?.number ?? value

  async function change(number: number) {
    const sending = { number }
    setSent(sending)
    const answer = await onChange(number)
    setSent((last) => (last === sending ? null : last))
    return answer
  }

  return (
    <div className="flex items-center gap-1">
      <Label htmlFor={id} className="mr-auto text-ui font-normal">
        {label}
      </Label>
      <IconButton
        label={`Decrease ${noun}`}
        size="icon-row"
        disabled={shown <= min}
        onClick={() => change(shown - 1)}
      >
        <Minus aria-hidden />
      </IconButton>
      <LimitInput
        id={id}
        value={shown}
        min={min}
        max={max}
        commitOnDone
        onCommit={change}
        className="h-7 w-10 [appearance:textfield] px-1 text-center [&::-webkit-inner-spin-button]:hidden"
      />
      <IconButton
        label={`Increase ${noun}`}
        size="icon-row"
        disabled={shown >= max}
        onClick={() => change(shown + 1)}
      >
        <Plus aria-hidden />
      </IconButton>
    </div>
  )
}

import { useId, useState } from 'react'
import { CheckField } from '../../foundation/controls/CheckField.tsx'
import { Input } from '../../foundation/controls/Input.tsx'
import { Label } from '../../foundation/controls/Label.tsx'
import { readLimit } from './readLimit.ts'

const DEFAULT_MAX = 8000

interface MaxCharsControlProps {
  /** Null: no limit. */
  value: number | null
  onChange: (limit: number | null) => void
  /** What is offered first. */
  defaultValue?: number
  /** No limit can be higher. */
  max?: number
  help?: string
}

/** An item's own character limit. Give it another `key` when another limit becomes the usual one. */
export function MaxCharsControl({
  value,
  onChange,
  defaultValue = DEFAULT_MAX,
  max = Number.POSITIVE_INFINITY,
  help,
}: MaxCharsControlProps) {
  // Outlasts switching the limit off; 0 is an emptied field.
  const [typed, setTyped] = useState(() => Math.min(value ?? defaultValue, max))
  const id = useId()

  function type({ value: text, validity }: HTMLInputElement) {
    if (validity.badInput) return // half written, such as "1e"
    const limit = readLimit(text, max)
    setTyped(limit)
    onChange(limit || null)
    // The field goes, and would take the focus along.
    if (!limit) document.getElementById(`${id}-enabled`)?.focus()
  }
  function switchLimit(isOn: boolean) {
    if (typed === 0) setTyped(Math.min(defaultValue, max))
    onChange(isOn ? typed || Math.min(defaultValue, max) : null)
  }

  return (
    <div className="flex flex-col gap-2">
      <CheckField
        id={`${id}-enabled`}
        label="Enforce a character limit"
        help={help}
        checked={value !== null}
        onChange={switchLimit}
      />
      {value !== null && (
        <div className="flex items-center gap-2.5 pl-6.25">
          <Label htmlFor={`${id}-value`}>Max characters</Label>
          <Input
            id={`${id}-value`}
            type="number"
            min={1}
            max={Number.isFinite(max) ? max : undefined}
            value={typed || ''}
            onChange={(event) => type(event.target)}
            className="h-8 w-24"
          />
        </div>
      )}
    </div>
  )
}

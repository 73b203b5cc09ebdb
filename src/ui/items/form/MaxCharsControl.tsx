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
  const usual = Math.min(defaultValue, max)
  /** Outlasts switching the limit off. */
  const [last, setLast] = useState(usual)
  const limit = value && Math.min(value, max)
  /** What stands in the field while it is no limit: the person may go on to type another. */
  const [unfinished, setUnfinished] = useState<string | null>(null)
  const isOn = limit !== null || unfinished !== null
  const id = useId()

  function type({ value: text, validity }: HTMLInputElement) {
    if (validity.badInput) return // half written, such as "1e"
    const typed = readLimit(text, max)
    onChange(typed || null)
    setUnfinished(typed ? null : text)
    if (!typed) setLast(usual)
  }
  function switchLimit(isOn: boolean) {
    if (limit) setLast(limit)
    setUnfinished(null)
    onChange(isOn ? last : null)
  }

  return (
    <div className="flex flex-col gap-2">
      <CheckField
        id={`${id}-enabled`}
        label="Enforce a character limit"
        help={help}
        checked={isOn}
        onChange={switchLimit}
      />
      {isOn && (
        <div className="flex items-center gap-2.5 pl-6.25">
          <Label htmlFor={`${id}-value`}>Max characters</Label>
          <Input
            id={`${id}-value`}
            type="number"
            min={1}
            max={Number.isFinite(max) ? max : undefined}
            value={limit ?? unfinished ?? ''}
            onChange={(event) => type(event.target)}
            onBlur={({ target }) => {
              // Who only looks into another window comes back to it.
              if (document.activeElement !== target) setUnfinished(null)
            }}
            className="h-8 w-24"
          />
        </div>
      )}
    </div>
  )
}

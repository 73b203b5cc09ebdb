/*
 * Shows a small form for each number setting, which reads its value from the set and writes it
 * back on submit. Each form keeps its typed text by itself, so an unfinished number in one doesn't
 * hold up another. The write is applied to the latest set that save passes in, not to the one
 * rendered.
 */
import { useState } from 'react'
import type { AiInstructionSet } from '../../../../../shared/ai/instructions/instructionSet.ts'
import { Button } from '../../../../foundation/controls/Button.tsx'
import { FieldError } from '../../../../foundation/controls/FieldError.tsx'
import { Input } from '../../../../foundation/controls/Input.tsx'
import { type NumberSetting, rangeSentence, readNumber } from './numberSettings.ts'
import type { SaveInstructions } from './useInstructions.ts'

interface NumberFieldsProps {
  settings: readonly NumberSetting[]
  set: AiInstructionSet
  save: SaveInstructions
}

export function NumberFields({ settings, set, save }: NumberFieldsProps) {
  return (
    <div className="flex flex-col gap-4">
      {settings.map((setting) => (
        <NumberField
          key={setting.id}
          setting={setting}
          value={setting.read(set)}
          onSave={(value) => save((latest) => setting.write(latest, value), 'Saved.')}
        />
      ))}
    </div>
  )
}

interface NumberFieldProps {
  setting: NumberSetting
  value: number
  onSave: (value: number) => void
}

/** What is typed is stored as it stands, or not at all. */
function NumberField({ setting, value, onSave }: NumberFieldProps) {
  const { id, label, help } = setting
  // Kept as text, so half-typed input can stand. The stored value it was typed over is kept with
  // it, to notice when that changes.
  const [typed, setTyped] = useState({ text: String(value), from: value })
  // Runs during render, so the old text isn't painted. With 300 stored and 350 typed, a save makes
  // value 350 while from is still 300, and both are set from 350. They then match, which ends the
  // re-rendering.
  if (typed.from !== value) setTyped({ text: String(value), from: value })
  const number = readNumber(typed.text, setting)
  // Text that can't be read as a number in range gives null and shows the range sentence instead
  // of the help.
  const canSave = number !== null && number !== value

  return (
    <form
      className="flex flex-wrap items-start gap-x-6 gap-y-2"
      onSubmit={(event) => {
        // Stops the browser from submitting the form and reloading the page.
        event.preventDefault()
        if (canSave) onSave(number)
      }}
    >
      <div className="min-w-0 flex-1 basis-60">
        <label htmlFor={id} className="font-medium">
          {label}
        </label>
        {number === null ? (
          <FieldError id={`${id}-note`}>{rangeSentence(setting)}</FieldError>
        ) : (
          <p id={`${id}-note`} className="max-w-120 text-caption text-text-3">
            {help}
          </p>
        )}
      </div>
      <div className="flex gap-1.5">
        <Input
          id={id}
          inputMode={setting.decimals ? 'decimal' : 'numeric'}
          autoComplete="off"
          aria-describedby={`${id}-note`}
          aria-invalid={number === null || undefined}
          value={typed.text}
          onChange={(event) => setTyped({ text: event.target.value, from: value })}
          className="h-8 w-24 text-right tabular-nums"
        />
        <Button type="submit" variant="outline" size="sm" disabled={!canSave}>
          Save
        </Button>
      </div>
    </form>
  )
}

import { type KeyboardEvent, type Ref, useId } from 'react'
import { choiceOptions } from '../../../shared/text/choices.ts'
import type { RuntimeVariable } from '../../../shared/text/variables.ts'
import { cn } from '../../foundation/controls/cn.ts'
import { Label } from '../../foundation/controls/Label.tsx'
import { isForOthers } from '../../foundation/controls/shortcutPress.ts'
import { ChoiceCombobox } from './ChoiceCombobox.tsx'
import { ChoiceSelect } from './ChoiceSelect.tsx'
import { pickListValues } from './runtimeFields.ts'
import { useOfferedValue } from './useOfferedValue.ts'
import { ValueBox } from './ValueBox.tsx'

interface RuntimeValueFieldProps {
  variable: RuntimeVariable
  value: string
  onChange: (value: string) => void
  remembered: readonly string[]
  onForget: () => void
  boxRef: Ref<HTMLElement>
  /** The text is only copied. */
  copies: boolean
  keepsAsWritten: boolean
  /** Enter was pressed in the box. */
  onMoveOn: () => void
}

export function RuntimeValueField({
  variable,
  value,
  onChange,
  remembered,
  onForget,
  boxRef,
  copies,
  keepsAsWritten,
  onMoveOn,
}: RuntimeValueFieldProps) {
  const { name, choices, choiceLabels, choicesOnly } = variable
  const id = useId()
  const offered = pickListValues(remembered, value, choices)
  const { offer, boxProps } = useOfferedValue(value, () => onChange(''))

  function choose(chosen: string) {
    onChange(chosen)
    offer()
  }
  function answerEnter(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.shiftKey || isForOthers(event)) return
    event.preventDefault()
    onMoveOn()
  }

  function box() {
    const shared = { id, value, onChange }
    if (!choices) {
      return (
        <ValueBox
          ref={boxRef as Ref<HTMLTextAreaElement>}
          {...shared}
          offered={offered}
          onChoose={choose}
          onEnter={onMoveOn}
        />
      )
    }
    const options = choiceOptions(choices, choiceLabels)
    if (choicesOnly) {
      return <ChoiceSelect {...shared} boxRef={boxRef} options={options} onKeyDown={answerEnter} />
    }
    const others = offered.map((it) => ({ value: it, label: '' }))
    return (
      <ChoiceCombobox
        {...shared}
        boxRef={boxRef}
        options={[...options, ...others]}
        onEnter={onMoveOn}
      />
    )
  }

  return (
    <div className="flex flex-col gap-1.5">
      <div className="flex items-baseline justify-between gap-3">
        <Label htmlFor={id} className="min-w-0 wrap-anywhere">
          {name}
        </Label>
        {remembered.some((it) => it !== '') && (
          <button
            type="button"
            onClick={onForget}
            className="rounded-chip px-1 text-caption text-accent hover:underline"
          >
            Clear
          </button>
        )}
      </div>
      <div {...boxProps}>{box()}</div>
      {offered.length > 0 && (
        <ul aria-label={`Recent values for ${name}`} className="flex flex-wrap gap-1.5">
          {offered.map((it) => (
            <li key={it} className="max-w-full">
              <button
                dir="auto"
                type="button"
                title={it}
                onClick={() => choose(it)}
                className="block max-w-full truncate rounded-chip bg-press px-1.75 py-0.5 text-caption text-text-2 hover:text-text"
              >
                {it}
              </button>
            </li>
          ))}
        </ul>
      )}
      {/* It keeps its room, so that no button moves while the person types. */}
      <p className={cn('text-caption text-text-3', value !== '' && 'invisible')}>
        <EmptyBox {...variable} copies={copies} keepsAsWritten={keepsAsWritten} />
      </p>
    </div>
  )
}

function EmptyBox({
  name,
  hasDefault,
  copies,
  keepsAsWritten,
}: RuntimeVariable & Pick<RuntimeValueFieldProps, 'copies' | 'keepsAsWritten'>) {
  if (keepsAsWritten) {
    return (
      <>
        Left empty, this stays in the file as <code>{`{{${name}}}`}</code>.
      </>
    )
  }
  if (hasDefault) return `Left empty, this ${copies ? 'copies as nothing' : 'is left out'}.`
  return (
    <>
      Left empty, this {copies ? 'copies' : 'stays'} as <code>[{name}]</code>.
    </>
  )
}

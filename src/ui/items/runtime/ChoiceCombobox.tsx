import { ChevronDown } from 'lucide-react'
import { type KeyboardEvent, type Ref, useRef, useState } from 'react'
import { isForOthers } from '../../foundation/controls/shortcutPress.ts'
import { FieldOptions, nextOption, optionId } from '../FieldOptions.tsx'
import { ChoiceOptionText, choiceTitle } from './ChoiceTexts.tsx'
import { type ChoiceOption, matching } from './runtimeFields.ts'

interface ChoiceComboboxProps {
  id: string
  value: string
  options: readonly ChoiceOption[]
  onChange: (value: string) => void
  boxRef: Ref<HTMLElement>
  /** Enter was pressed and chose nothing from the list. */
  onEnter: () => void
}

/** A text box that also offers the values of a list. */
export function ChoiceCombobox({
  id,
  value,
  options,
  onChange,
  boxRef,
  onEnter,
}: ChoiceComboboxProps) {
  const field = useRef<HTMLDivElement>(null)
  const [open, setOpen] = useState(false)
  /** What the list is narrowed to. */
  const [typed, setTyped] = useState('')
  const [current, setCurrent] = useState(-1)
  const listId = `${id}-choices`
  const shown = open ? matching(options, typed) : []
  const chosen = options.find((option) => option.value === value)

  function openAll(step: 1 | -1) {
    const index = options.findIndex((option) => option.value === value)
    setTyped('')
    setCurrent(index === -1 ? nextOption(-1, step, options.length) : index)
    setOpen(true)
  }
  function type(text: string) {
    onChange(text)
    setTyped(text)
    setCurrent(-1)
    setOpen(text.trim() !== '')
  }
  function choose(chosenValue: string) {
    onChange(chosenValue)
    setOpen(false)
  }

  function answerKey(event: KeyboardEvent) {
    if (isForOthers(event)) return
    if (event.key === 'Enter') {
      event.preventDefault()
      const option = shown[current]
      if (option) return choose(option.value)
      setOpen(false)
      onEnter()
    } else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      event.preventDefault()
      const step = event.key === 'ArrowDown' ? 1 : -1
      if (shown.length === 0) openAll(step)
      else setCurrent(nextOption(current, step, shown.length))
    }
  }

  return (
    <FieldOptions
      id={listId}
      label="Choices"
      options={shown.map((option) => ({
        value: option.value,
        title: choiceTitle(option),
        content: <ChoiceOptionText {...option} />,
      }))}
      current={current}
      chosen={value}
      onPoint={setCurrent}
      onChoose={choose}
      onClose={() => setOpen(false)}
    >
      <div ref={field} className="field flex h-9 items-center gap-2 pr-1 pl-2.25">
        <input
          dir="auto"
          ref={boxRef as Ref<HTMLInputElement>}
          id={id}
          role="combobox"
          aria-expanded={shown.length > 0}
          aria-controls={listId}
          aria-activedescendant={current === -1 ? undefined : optionId(listId, current)}
          autoComplete="off"
          value={value}
          onChange={(event) => type(event.target.value)}
          onKeyDown={answerKey}
          onBlur={() => setOpen(false)}
          className="min-w-0 flex-1 text-ellipsis outline-none"
        />
        {chosen?.label && (
          <span
            dir="auto"
            title={chosen.label}
            className="max-w-[40%] truncate text-caption text-text-3"
          >
            {chosen.label}
          </span>
        )}
        <button
          type="button"
          tabIndex={-1}
          aria-label="Show the list"
          title="Show the list"
          // The text box keeps the focus.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => {
            field.current?.querySelector('input')?.focus()
            if (shown.length > 0) setOpen(false)
            else openAll(1)
          }}
          className="flex size-7 items-center justify-center rounded-row text-text-3 hover:text-text"
        >
          <ChevronDown aria-hidden className="size-3.5" />
        </button>
      </div>
    </FieldOptions>
  )
}

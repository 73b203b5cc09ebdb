import type { KeyboardEventHandler, Ref } from 'react'
import {
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '../../foundation/controls/Select.tsx'
import { ChoiceOptionText, ChosenValueText, choiceTitle } from './ChoiceTexts.tsx'
import type { ChoiceOption } from './runtimeFields.ts'

interface ChoiceSelectProps {
  id: string
  value: string
  options: readonly ChoiceOption[]
  onChange: (value: string) => void
  boxRef: Ref<HTMLElement>
  onKeyDown: KeyboardEventHandler
}

/** For a variable that takes nothing but the values of its list. */
export function ChoiceSelect({
  id,
  value,
  options,
  onChange,
  boxRef,
  onKeyDown,
}: ChoiceSelectProps) {
  const chosen = options.find((option) => option.value === value)
  return (
    <Select value={chosen ? value : ''} onValueChange={onChange}>
      <SelectTrigger
        ref={boxRef as Ref<HTMLButtonElement>}
        id={id}
        onKeyDown={onKeyDown}
        className="[&>span]:flex-1"
      >
        <SelectValue>{chosen && <ChosenValueText {...chosen} />}</SelectValue>
      </SelectTrigger>
      <SelectContent
        align="start"
        // It gives the focus back only once it is gone, and the next Enter may come at once.
        className="w-(--radix-select-trigger-width) data-[state=closed]:animate-none"
      >
        {options.map((option) => (
          <SelectItem
            key={option.value}
            value={option.value}
            textValue={option.label || option.value}
            title={choiceTitle(option)}
            className="[&>span]:min-w-0 [&>span]:flex-1"
          >
            <ChoiceOptionText {...option} />
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}

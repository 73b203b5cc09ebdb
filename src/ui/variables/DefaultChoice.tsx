import { useId } from 'react'
import { Label } from '../foundation/controls/Label.tsx'
import {
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '../foundation/controls/Select.tsx'
import { ChoiceOptionText } from '../items/runtime/ChoiceTexts.tsx'
import { type ChoiceRow, defaultCandidates } from './choiceRows.ts'
import type { VariableDraft } from './variableDraft.ts'

/** A select has no item without a value. */
const NO_DEFAULT = 'none'

interface DefaultChoiceProps {
  draft: VariableDraft
  /** Gets the key of a row, or null for no default. */
  onChange: (defaultKey: string | null) => void
}

/** Which value of a list is picked at first. */
export function DefaultChoice({ draft: { rows, defaultKey }, onChange }: DefaultChoiceProps) {
  const candidates = defaultCandidates(rows)
  const chosen = candidates.find(({ key }) => key === defaultKey)
  const id = useId()
  return (
    <div className="mt-1.5 flex flex-col gap-1.5">
      <Label htmlFor={id}>Default value</Label>
      <Select
        value={chosen?.key ?? NO_DEFAULT}
        onValueChange={(key) => onChange(key === NO_DEFAULT ? null : key)}
      >
        <SelectTrigger id={id} className="[&>span]:min-w-0 [&>span]:flex-1">
          <SelectValue>{chosen ? <RowText row={chosen} /> : 'No default'}</SelectValue>
        </SelectTrigger>
        <SelectContent align="start" className="w-(--radix-select-trigger-width)">
          <SelectItem value={NO_DEFAULT}>No default</SelectItem>
          {candidates.map((row) => (
            <SelectItem
              key={row.key}
              value={row.key}
              textValue={row.label.trim() || row.text.trim()}
              className="[&>span]:min-w-0 [&>span]:flex-1"
            >
              <RowText row={row} />
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
      <p className="text-caption text-text-3">
        {chosen
          ? 'Picked for you each time. You can change it before copying.'
          : 'Nothing is picked for you.'}
      </p>
    </div>
  )
}

function RowText({ row: { text, label } }: { row: ChoiceRow }) {
  return <ChoiceOptionText value={text.trim()} label={label.trim()} />
}

import { useId } from 'react'
import { Label } from '../../foundation/controls/Label.tsx'
import {
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '../../foundation/controls/Select.tsx'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { configuredChoices } from './configuredChoices.ts'

/** A select has no item without a value. */
const NONE = '__no-category__'

interface CategorySelectProps {
  /** Empty: no category. */
  value: string
  onChange: (category: string) => void
}

export function CategorySelect({ value, onChange }: CategorySelectProps) {
  const { promptTypes } = useAppData().config
  const id = useId()
  return (
    <div className="flex flex-col gap-1.5">
      <Label htmlFor={id}>Category</Label>
      <Select value={value || NONE} onValueChange={(next) => onChange(next === NONE ? '' : next)}>
        <SelectTrigger id={id}>
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          <SelectItem value={NONE}>No category</SelectItem>
          {configuredChoices(promptTypes, value).map((category) => (
            <SelectItem key={category} value={category}>
              {category}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </div>
  )
}

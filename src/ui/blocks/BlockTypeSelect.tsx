import { useId } from 'react'
import { Label } from '../foundation/controls/Label.tsx'
import {
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '../foundation/controls/Select.tsx'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { compareText } from '../foundation/textOrder.ts'
import { getBlockTypeIcon } from '../library/entries/itemIcons.ts'

interface BlockTypeSelectProps {
  value: string
  onChange: (type: string) => void
}

export function BlockTypeSelect({ value, onChange }: BlockTypeSelectProps) {
  const { blockTypes } = useAppData().config
  const id = useId()
  const Icon = getBlockTypeIcon(value)
  return (
    <div className="flex flex-col gap-1.5">
      <Label htmlFor={id}>Type</Label>
      <Select value={value} onValueChange={onChange}>
        <SelectTrigger id={id}>
          {/* Also a type that has left the list since. */}
          <SelectValue>
            <span className="flex items-center gap-2">
              <Icon aria-hidden className="size-3.5 text-text-2" />
              <span className="truncate">{value}</span>
            </span>
          </SelectValue>
        </SelectTrigger>
        <SelectContent>
          {blockTypes.toSorted(compareText).map((type) => (
            <SelectItem key={type} value={type}>
              {type}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </div>
  )
}

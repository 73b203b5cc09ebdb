import { type KeyboardEventHandler, useId } from 'react'
import { Label } from '../../foundation/controls/Label.tsx'
import {
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '../../foundation/controls/Select.tsx'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { getBlockTypeIcon } from '../../library/entries/itemIcons.ts'
import { configuredChoices } from './configuredChoices.ts'

interface BlockTypeSelectProps {
  value: string
  onChange: (type: string) => void
}

export function BlockTypeSelect(props: BlockTypeSelectProps) {
  const id = useId()
  return (
    <div className="flex flex-col gap-1.5">
      <Label htmlFor={id}>Type</Label>
      <BareBlockTypeSelect id={id} {...props} />
    </div>
  )
}

interface BareBlockTypeSelectProps extends BlockTypeSelectProps {
  id?: string
  /** Where no label names it. */
  'aria-label'?: string
  onKeyDown?: KeyboardEventHandler
  className?: string
}

export function BareBlockTypeSelect({ value, onChange, ...trigger }: BareBlockTypeSelectProps) {
  const { blockTypes } = useAppData().config
  const Icon = getBlockTypeIcon(value)
  return (
    <Select value={value} onValueChange={onChange}>
      <SelectTrigger {...trigger}>
        <SelectValue>
          <span className="flex items-center gap-2">
            <Icon aria-hidden className="size-3.5 text-text-2" />
            <span dir="auto" className="truncate">
              {value}
            </span>
          </span>
        </SelectValue>
      </SelectTrigger>
      <SelectContent>
        {configuredChoices(blockTypes, value).map((type) => (
          <SelectItem key={type} value={type}>
            {type}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}

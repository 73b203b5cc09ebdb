import { ChevronDown } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import { cn } from '../foundation/controls/cn.ts'
import { Popover, PopoverContent, PopoverTrigger } from '../foundation/controls/Popover.tsx'
import { type SearchChoice, SearchChoices } from './SearchChoices.tsx'

interface SearchSelectProps {
  id: string
  /** What is chosen from, such as "Folders". */
  noun: string
  value: string | null
  /** Of what is chosen. */
  label: string
  /** Shown in its place while nothing is chosen. */
  placeholder?: string
  choices: () => readonly SearchChoice[]
  onChange: (id: string | null) => void
}

/** A select that stays quick with thousands of choices, and finds one by its name. */
export function SearchSelect({
  id,
  noun,
  value,
  label,
  placeholder = '',
  choices,
  onChange,
}: SearchSelectProps) {
  const [open, setOpen] = useState(false)

  function openWithArrow(event: KeyboardEvent) {
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
    event.preventDefault()
    setOpen(true)
  }

  return (
    // Modal, or in a dialog the wheel would not scroll it.
    <Popover modal open={open} onOpenChange={setOpen}>
      <PopoverTrigger
        id={id}
        role="combobox"
        title={label || undefined}
        onKeyDown={openWithArrow}
        className="field flex h-9 w-full min-w-0 items-center justify-between gap-2 px-2.25 text-left"
      >
        <span dir="auto" className={cn('truncate', !label && 'text-text-3')}>
          {label || placeholder}
        </span>
        <ChevronDown aria-hidden className="size-3.5 text-text-3" />
      </PopoverTrigger>
      <PopoverContent
        aria-label={noun}
        align="start"
        className="w-(--radix-popover-trigger-width) p-1"
      >
        <SearchChoices
          noun={noun}
          choices={choices}
          value={value}
          onChoose={(chosen) => {
            onChange(chosen)
            setOpen(false)
          }}
        />
      </PopoverContent>
    </Popover>
  )
}

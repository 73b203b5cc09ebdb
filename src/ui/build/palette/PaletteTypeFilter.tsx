import { Check, ChevronDown, Funnel } from 'lucide-react'
import { type KeyboardEvent, type MouseEvent, type ReactNode, useState } from 'react'
import { cn } from '../../foundation/controls/cn.ts'
import { CHECK_MARK, CHECK_SLOT, MENU_ROW } from '../../foundation/controls/menuStyle.ts'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/controls/Popover.tsx'
import { isMac } from '../../foundation/platform.ts'
import { pickType, sortTypes, type TypeSelection, typeFilterLabel } from './typeSelection.ts'

interface PaletteTypeFilterProps {
  types: readonly string[]
  selected: TypeSelection
  onChange: (selected: TypeSelection) => void
}

export function PaletteTypeFilter({ types, selected, onChange }: PaletteTypeFilterProps) {
  const [open, setOpen] = useState(false)
  const label = typeFilterLabel(selected)
  const chosen = selected ? `: ${sortTypes(selected).join(', ')}` : ''

  function choose(next: TypeSelection, staysOpen = false) {
    onChange(next)
    if (!staysOpen) setOpen(false)
  }
  function pick(type: string, { ctrlKey, metaKey }: MouseEvent) {
    const additive = ctrlKey || metaKey
    choose(pickType(selected, type, types, additive), additive)
  }

  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger
        aria-label={`Filter by block type: ${label}`}
        title={`Filter by block type${chosen}`}
        className={cn(
          'field flex h-8 min-w-0 flex-1 items-center gap-2 px-2.25 text-left',
          selected && 'border-accent/50 bg-tint',
        )}
      >
        <Funnel
          aria-hidden
          className={cn(
            'size-3.5 @max-[200px]/palette:hidden',
            selected ? 'fill-current text-accent' : 'text-text-3',
          )}
        />
        <span dir="auto" className="min-w-0 flex-1 truncate">
          {label}
        </span>
        <ChevronDown aria-hidden className="size-3.5 text-text-3" />
      </PopoverTrigger>
      <PopoverContent align="start" className="w-(--radix-popover-trigger-width) min-w-44 p-[3px]">
        <div role="listbox" aria-label="Block type" aria-multiselectable onKeyDown={moveFocus}>
          <TypeOption checked={!selected} onClick={() => choose(null)}>
            All
          </TypeOption>
          {/* biome-ignore lint/a11y/useSemanticElements: no fields are grouped here */}
          <div
            role="group"
            aria-label="Block types"
            className="mt-1 max-h-72 overflow-y-auto border-t pt-1"
          >
            {sortTypes(types).map((type) => (
              <TypeOption
                key={type}
                checked={selected?.has(type) ?? false}
                onClick={(event) => pick(type, event)}
              >
                {type}
              </TypeOption>
            ))}
          </div>
        </div>
        <p className="mt-1 border-t px-2 py-1 text-caption text-text-3">
          {isMac ? '⌘' : 'Ctrl'}+click to select several
        </p>
      </PopoverContent>
    </Popover>
  )
}

interface TypeOptionProps {
  checked: boolean
  onClick: (event: MouseEvent) => void
  children: ReactNode
}

function TypeOption({ checked, onClick, children }: TypeOptionProps) {
  return (
    <button
      type="button"
      role="option"
      aria-selected={checked}
      onClick={onClick}
      className={cn(
        MENU_ROW,
        CHECK_SLOT,
        'flex w-full text-left hover:bg-press focus-visible:bg-press focus-visible:outline-none aria-selected:font-semibold',
      )}
    >
      {checked && <Check aria-hidden className={CHECK_MARK} />}
      <span dir="auto" className="truncate">
        {children}
      </span>
    </button>
  )
}

/** The arrows go from entry to entry, and stop at either end. */
function moveFocus(event: KeyboardEvent<HTMLElement>) {
  const options = [...event.currentTarget.querySelectorAll<HTMLElement>('[role=option]')]
  const current = options.indexOf(document.activeElement as HTMLElement)
  const next = {
    ArrowDown: current + 1,
    ArrowUp: current - 1,
    Home: 0,
    End: options.length - 1,
  }[event.key]
  if (next === undefined) return
  event.preventDefault()
  options[Math.min(Math.max(next, 0), options.length - 1)].focus()
}

import { Funnel } from 'lucide-react'
import { useState } from 'react'
import { matchesSearch } from '../../../shared/text/search.ts'
import { cn } from '../controls/cn.ts'
import { IconButton } from '../controls/IconButton.tsx'
import { Input } from '../controls/Input.tsx'
import { isComposing } from '../controls/openLayers.ts'
import { Popover, PopoverContent, PopoverTrigger } from '../controls/Popover.tsx'
import { LineRun } from '../longLists/LineRun.tsx'
import { CHECK_ROW_HEIGHT, CheckRow } from './CheckRow.tsx'
import {
  type ChosenValues,
  chooseListed,
  filterValueLabel,
  isChosen,
  toggleValue,
} from './columnFilterChoice.ts'
import { QUIET } from './quiet.ts'

/** A short list is read faster than searched. */
const MOST_VALUES_WITHOUT_SEARCH = 8

interface ColumnFilterProps {
  /** Works out what the column offers; asked when the filter opens. */
  values: () => readonly string[]
  selected: ChosenValues
  onChange: (chosen: ChosenValues) => void
}

interface ColumnFilterDropdownProps extends ColumnFilterProps {
  open: boolean
  onOpenChange: (open: boolean) => void
}

/** The funnel of a column; it stays in sight while the column is filtered. */
export function ColumnFilterDropdown({ open, onOpenChange, ...filter }: ColumnFilterDropdownProps) {
  const isSet = filter.selected !== null
  return (
    <Popover open={open} onOpenChange={onOpenChange}>
      <PopoverTrigger asChild>
        <IconButton
          label="Filter this column"
          size="icon-row"
          pressed={isSet}
          className={cn('size-5 rounded-chip', isSet ? 'aria-pressed:bg-tint' : !open && QUIET)}
        >
          <Funnel aria-hidden className={cn('size-3.25', isSet && 'fill-current')} />
        </IconButton>
      </PopoverTrigger>
      <PopoverContent aria-label="Filter" align="start" className="p-1">
        <FilterPanel {...filter} />
      </PopoverContent>
    </Popover>
  )
}

function FilterPanel({ values, selected, onChange }: ColumnFilterProps) {
  const [offered] = useState(values)
  const [search, setSearch] = useState('')
  const wanted = search.trim()
  const listed = offered.filter((value) => matchesSearch(search, filterValueLabel(value)))

  function keepListed() {
    if (wanted === '') return
    onChange(chooseListed(selected, offered, listed))
    setSearch('')
  }

  return (
    <>
      {offered.length > MOST_VALUES_WITHOUT_SEARCH && (
        <Input
          placeholder="Search, then Enter to filter…"
          aria-label="Search values"
          value={search}
          onChange={(event) => setSearch(event.target.value)}
          onKeyDown={(event) => {
            if (event.key === 'Enter' && !isComposing(event.nativeEvent)) keepListed()
          }}
          className="mb-1 h-8"
        />
      )}
      <CheckRow
        checked={selected === null || (selected.size > 0 && 'indeterminate')}
        onToggle={() => onChange(selected === null ? new Set() : null)}
      >
        (Select All)
      </CheckRow>
      {listed.length === 0 && <p className="px-2 py-1 text-text-3">No matches</p>}
      {/* A new search begins at the top again. */}
      <div key={wanted} className="max-h-63 overflow-y-auto">
        <LineRun lines={listed} lineHeight={CHECK_ROW_HEIGHT}>
          {(value) => (
            <CheckRow
              key={value}
              checked={isChosen(selected, value)}
              onToggle={() => onChange(toggleValue(selected, offered, value))}
            >
              {filterValueLabel(value)}
            </CheckRow>
          )}
        </LineRun>
      </div>
    </>
  )
}

import { ArrowDownWideNarrow, ArrowUpNarrowWide, Settings } from 'lucide-react'
import { useId } from 'react'
import { CheckField } from '../../foundation/controls/CheckField.tsx'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { Label } from '../../foundation/controls/Label.tsx'
import { OptionSelect } from '../../foundation/controls/OptionSelect.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/controls/Popover.tsx'
import { ListSearch } from '../../library/browser/ListSearch.tsx'
import { FolderScopeButton } from './FolderScopeButton.tsx'
import { KindFilterButton } from './KindFilterButton.tsx'
import { isForMarks, PANEL_SORTS } from './panelChoices.ts'
import type { PanelChoices } from './usePanelChoices.ts'

interface PanelHeaderProps {
  query: string
  onSearch: (query: string) => void
  found: number
  choices: PanelChoices
}

export function PanelHeader({ query, onSearch, found, choices }: PanelHeaderProps) {
  const { sort, direction, turnDirection } = choices
  const isAscending = direction === 'asc'
  const label = PANEL_SORTS.find(({ value }) => value === sort)?.label
  return (
    <div className="flex shrink-0 flex-col gap-1 px-3 pt-2.5 pb-1.5">
      <ListSearch
        query={query}
        setQuery={onSearch}
        found={found}
        placeholder="Search prompts and blocks"
      />
      <div className="flex items-center">
        <FolderScopeButton scope={choices.scope} onChange={choices.changeScope} />
        <div className="ml-auto flex">
          <IconButton
            label={`Sort ${label} ${isAscending ? 'ascending' : 'descending'}, click to reverse`}
            hint={`Sort: ${label} ${isAscending ? '↑' : '↓'} (click to reverse)`}
            onClick={turnDirection}
          >
            {isAscending ? <ArrowUpNarrowWide aria-hidden /> : <ArrowDownWideNarrow aria-hidden />}
          </IconButton>
          <KindFilterButton
            filter={choices.filter}
            onChange={choices.changeFilter}
            hasMarks={choices.hasMarks}
          />
          <PanelSettings choices={choices} />
        </div>
      </div>
    </div>
  )
}

function PanelSettings({ choices }: { choices: PanelChoices }) {
  const { hasMarks, sort, changeSort, showsMarks, changeShowsMarks } = choices
  const id = useId()
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton label="Settings">
          <Settings aria-hidden />
        </IconButton>
      </PopoverTrigger>
      <PopoverContent className="flex flex-col gap-2">
        <Label htmlFor={id}>Sort list by</Label>
        <OptionSelect
          id={id}
          className="h-8"
          value={sort}
          options={PANEL_SORTS.filter((it) => hasMarks || !isForMarks(it.value))}
          onChange={changeSort}
        />
        <p className="text-caption text-text-3">
          Direction toggle is the arrow icon next to search.
        </p>
        {hasMarks && (
          <CheckField
            label="Show favorites & ratings under each list row"
            checked={showsMarks}
            onChange={changeShowsMarks}
          />
        )}
      </PopoverContent>
    </Popover>
  )
}

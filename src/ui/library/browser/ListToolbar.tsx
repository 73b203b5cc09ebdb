/*
 * Draws the bar above the list: search, view switch, sorting, column chooser, the caller's extra
 * content and, while filters are active, a button to clear them. Each control reads its value from
 * the list state and hands changes straight back to it, so the bar keeps none of its own.
 */
import { FunnelX, LayoutGrid, Rows3 } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../foundation/controls/Button.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import { focusBefore } from '../../foundation/controls/keepFocus.ts'
import { OptionSelect } from '../../foundation/controls/OptionSelect.tsx'
import { Segments } from '../../foundation/controls/Segments.tsx'
import { Hint } from '../../foundation/controls/Tooltip.tsx'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { ColumnVisibilityDropdown } from './ColumnVisibilityDropdown.tsx'
import { ARTIFACT_SORT_LABELS } from './columns.ts'
import { ListSearch } from './ListSearch.tsx'
import { SortDirectionButton } from './SortDirectionButton.tsx'
import type { ArtifactListState } from './useArtifactListState.ts'

/**
 * The values are those of list.view; as const keeps them as literal types instead of plain
 * strings.
 */
const VIEW_SEGMENTS = [
  { value: 'tile', label: 'Tile view', icon: <LayoutGrid aria-hidden /> },
  { value: 'list', label: 'List view', icon: <Rows3 aria-hidden /> },
] as const

interface ListToolbarProps {
  list: ArtifactListState
  /** Everything listed, on every page. */
  count: number
  /** Stands after the column chooser. */
  extraContent?: ReactNode
}

export function ListToolbar({ list, count, extraContent }: ListToolbarProps) {
  // Any number here, even 0, means that the entries are still awaited. The search can be used
  // meanwhile, but its count is withheld and the other controls are inert.
  const isBeginning = list.awaitedCount !== undefined
  // The search box starts from a wider basis once it holds a query, so that the text has room.
  return (
    // Search and sorting give up room before a second line is begun. Then the search has one to itself.
    <div className="flex flex-wrap items-center gap-2">
      <ListSearch
        {...list}
        found={isBeginning ? null : count}
        className={cn('max-w-55 grow', list.query ? 'basis-34' : 'basis-21')}
      />
      <div inert={isBeginning} className="flex grow flex-wrap items-center gap-x-1 gap-y-2">
        <Segments
          label="View"
          segments={VIEW_SEGMENTS}
          value={list.view}
          onChange={list.updateView}
          iconsOnly
        />
        <SortControls list={list} />
        <ColumnVisibilityDropdown
          columns={list.hideableColumns}
          shown={list.shownColumns}
          onToggle={list.toggleColumn}
        />
        {extraContent}
        {list.hasActiveFilters && <ClearFilters onClear={list.clearFilters} />}
      </div>
    </div>
  )
}

/**
 * The options follow the order of list.sortKeys and share their labels with the column chooser.
 */
function SortControls({ list }: { list: ArtifactListState }) {
  return (
    <div className="flex w-27 max-w-49 grow items-center gap-1">
      <OptionSelect
        aria-label="Sort by"
        className="h-8"
        value={list.sortKey}
        options={list.sortKeys.map((key) => ({ value: key, label: ARTIFACT_SORT_LABELS[key] }))}
        onChange={list.updateSortKey}
      />
      <SortDirectionButton {...list} />
    </div>
  )
}

function ClearFilters({ onClear }: { onClear: () => void }) {
  // The hint names only filters that are in use: "folder/tag/favorite/rating" with the feature on,
  // "folder/tag" with it off.
  const marks = useFeature('favoritesRatings') ? '/favorite/rating' : ''
  return (
    <Hint text={`Clear search, column filters, and folder/tag${marks} filters`}>
      <Button
        variant="ghost"
        size="sm"
        onClick={({ currentTarget }) => {
          // Must come before the clearing. Once no filter is active the toolbar drops this very
          // button, and a focused element that leaves the page takes the focus with it.
          focusBefore(currentTarget)
          onClear()
        }}
        className="ml-auto"
      >
        <FunnelX aria-hidden />
        <span className="@max-[900px]:sr-only">Clear filters</span>
      </Button>
    </Hint>
  )
}

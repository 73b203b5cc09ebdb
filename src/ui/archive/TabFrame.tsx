import type { ReactNode } from 'react'
import { Button } from '../foundation/controls/Button.tsx'
import { cn } from '../foundation/controls/cn.ts'
import { Message } from '../foundation/controls/Message.tsx'
import { SearchInput } from '../foundation/controls/SearchInput.tsx'
import { KeptScroller } from '../foundation/state/KeptScroller.tsx'
import { FOCUS_SEARCH_INPUT_ID } from '../foundation/state/screens.ts'
import { FoundCount } from '../foundation/table/FoundCount.tsx'
import { goToFirstRow, RovingRows } from '../foundation/table/RovingRows.tsx'
import { TABLE_SCROLLER } from '../foundation/table/Table.tsx'
import type { Notice } from './archiveTexts.ts'

interface TabFrameProps {
  filter: string
  onFilterChange: (filter: string) => void
  placeholder: string
  /** How many rows the search leaves. */
  found: number
  /** Deletes all that the tab holds. */
  emptyButton?: { label: string; disabled: boolean; onClick: () => void } | undefined
  /** Stands under the search field. */
  line?: string
  /** Names what else narrows the table. */
  filters?: ReactNode
  notice: Notice | null
  /** What makes it another list. */
  shownList: readonly unknown[]
  /** The bulk bar while something is selected. */
  bulkBar: ReactNode
  onSelectAll: () => void
  /** The table, or what stands in its place. */
  children: ReactNode
}

/** What both tabs of the archive have around their table. */
export function TabFrame({
  filter,
  onFilterChange,
  placeholder,
  found,
  emptyButton,
  line,
  filters,
  notice,
  shownList,
  bulkBar,
  onSelectAll,
  children,
}: TabFrameProps) {
  return (
    <div
      data-selecting={bulkBar ? true : undefined}
      className="@container flex min-h-0 flex-1 flex-col"
    >
      <div className="flex flex-col gap-2 px-5 pt-3 pb-2">
        <div className="flex items-center justify-between gap-2">
          <SearchInput
            id={FOCUS_SEARCH_INPUT_ID}
            placeholder={placeholder}
            aria-label="Search"
            value={filter}
            onChange={onFilterChange}
            onKeyDown={goToFirstRow}
            containerClassName="w-65"
            className="h-8"
          />
          <FoundCount query={filter} count={found} />
          {emptyButton && (
            <Button
              variant="outline"
              size="sm"
              disabled={emptyButton.disabled}
              onClick={emptyButton.onClick}
            >
              {emptyButton.label}
            </Button>
          )}
        </div>
        {line && <p className="text-text-3">{line}</p>}
        {filters}
      </div>
      <ListArea notice={notice} shownList={shownList} bulkBar={bulkBar} onSelectAll={onSelectAll}>
        {children}
      </ListArea>
    </div>
  )
}

type ListAreaProps = Pick<TabFrameProps, 'notice' | 'children'> &
  Partial<Pick<TabFrameProps, 'shownList' | 'bulkBar' | 'onSelectAll'>>

/** What floats over its end moves no row when something is ticked or said. */
export function ListArea({ notice, shownList = [], bulkBar, children, ...rows }: ListAreaProps) {
  return (
    <RovingRows className="relative min-h-0 flex-1" {...rows}>
      <div className="pointer-events-none absolute inset-x-5 bottom-3 z-20 flex flex-col items-center gap-1.5 *:pointer-events-auto">
        {notice && <NoticeMessage notice={notice} />}
        {bulkBar}
      </div>
      <KeptScroller
        name="list"
        list={shownList}
        className={cn('h-full scroll-pr-[min(12rem,25cqw)] pb-26', TABLE_SCROLLER)}
      >
        {children}
      </KeptScroller>
    </RovingRows>
  )
}

function NoticeMessage({ notice: { tone, text } }: { notice: Notice }) {
  return (
    <div className="rounded-card bg-raised shadow-menu">
      <Message kind={tone === 'error' ? 'problem' : 'info'}>{text}</Message>
    </div>
  )
}

export function Loading() {
  return <p className="px-5 pt-3 text-text-3">Loading…</p>
}

/** Stands in place of a table that the search has emptied. */
export function NothingFound({ children }: { children: ReactNode }) {
  return (
    <div className="flex h-full flex-col items-center justify-center gap-3 px-5 text-center wrap-anywhere text-text-3">
      {children}
    </div>
  )
}

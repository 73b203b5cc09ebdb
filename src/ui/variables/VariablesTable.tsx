/*
 * Shows variables as a searchable, sortable table, split into pages. A single table state from
 * `useTable` feeds the search field, the header, the rows and the pagination, so they agree on
 * query, order and page. When nothing matches, only the middle part gives way to a message, and
 * the search field stays to be corrected. What a row can do passes through from the props to its
 * `VariableRow` untouched.
 */
import { useRef } from 'react'
import type { LibraryVariable } from '../../shared/schemas/variables.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { cn } from '../foundation/controls/cn.ts'
import { KeptScroller } from '../foundation/state/KeptScroller.tsx'
import { Pagination } from '../foundation/table/Pagination.tsx'
import { RovingRows } from '../foundation/table/RovingRows.tsx'
import { TABLE_SCROLLER, Table } from '../foundation/table/Table.tsx'
import { TableHeader } from '../foundation/table/TableHeader.tsx'
import { usePaneRowInView } from '../foundation/table/usePaneRowInView.ts'
import { useTable } from '../foundation/table/useTable.ts'
import { ListSearch } from '../library/browser/ListSearch.tsx'
import { VariableRow, type VariableRowActs } from './VariableRow.tsx'
import { matchesVariable, SORT_KEYS, VARIABLE_COLUMNS } from './variableColumns.ts'

/**
 * An act added to `VariableRowActs` reaches the rows without a change here: the table takes out
 * only its own three props and spreads the rest.
 */
interface VariablesTableProps extends VariableRowActs {
  variables: readonly LibraryVariable[]
  /** By variable id, how many items use it; a variable without uses has no entry. */
  useCounts: ReadonlyMap<string, number>
  /** The variable in the pane. */
  openId: string | null
}

/** The variables of every library. */
export function VariablesTable({ variables, useCounts, openId, ...acts }: VariablesTableProps) {
  const table = useTable({
    storageKey: 'variables',
    rows: variables,
    columns: VARIABLE_COLUMNS,
    sortKeys: SORT_KEYS,
    defaults: { sortKey: 'name', sortDir: 'asc' },
    matches: matchesVariable,
  })
  const root = useRef<HTMLDivElement>(null)
  // Rows are compared by id and not by identity, so the open one is still found after an update
  // has replaced its object. With `openId` null, no row matches.
  usePaneRowInView(root, table, ({ id }) => id === openId)

  // Counts come from `sortedRows`, which spans the pages, while the body draws `pageRows` alone.
  // With 60 matches and 25 to a page, the pagination has to be told 60, or it couldn't offer the
  // third page.
  return (
    <div ref={root} className="@container flex h-full min-h-0 flex-col">
      <div className="px-5 pt-3 pb-2">
        <ListSearch
          {...table}
          found={table.sortedRows.length}
          placeholder="Search variables…"
          className="max-w-55"
        />
      </div>
      <RovingRows className="min-h-0 flex-1">
        {table.sortedRows.length === 0 ? (
          <NoMatch table={table} />
        ) : (
          <KeptScroller
            name="list"
            list={table.shownList}
            className={cn('h-full select-none', TABLE_SCROLLER)}
          >
            <Table
              header={<TableHeader table={table} shown={SORT_KEYS} name="name" widest="value" />}
            >
              <tbody>
                {table.pageRows.map((variable) => (
                  <VariableRow
                    key={variable.id}
                    variable={variable}
                    useCount={useCounts.get(variable.id) ?? 0}
                    isOpen={variable.id === openId}
                    {...acts}
                  />
                ))}
              </tbody>
            </Table>
          </KeptScroller>
        )}
      </RovingRows>
      <Pagination
        page={table.page}
        pageSize={table.pageSize}
        totalItems={table.sortedRows.length}
        onPageChange={table.setPage}
        onPageSizeChange={table.handlePageSizeChange}
      />
    </div>
  )
}

interface NoMatchProps {
  table: { query: string; hasColumnFilters: boolean; clearColumnFilters: () => void }
}

function NoMatch({ table }: NoMatchProps) {
  // The query is trimmed only to choose the message: spaces alone read as “No variables.”, while
  // other text is quoted as typed. The header isn't drawn while no row is left, so column filters
  // that hide everything are cleared from here, whatever the query is.
  return (
    <div className="flex h-full flex-col items-center justify-center gap-3 px-5 pb-[12%] text-center wrap-anywhere text-text-3">
      {table.query.trim() === '' ? 'No variables.' : `No variables match “${table.query}”.`}
      {table.hasColumnFilters && (
        <Button variant="outline" size="sm" onClick={table.clearColumnFilters}>
          Clear column filters
        </Button>
      )}
    </div>
  )
}

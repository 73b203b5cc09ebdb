import { memo, useRef } from 'react'
import type { EntityType } from '../../../shared/items.ts'
import { KeptScroller } from '../../foundation/state/KeptScroller.tsx'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { NameHint } from '../../foundation/table/NameHint.tsx'
import { Pagination } from '../../foundation/table/Pagination.tsx'
import { RovingRows } from '../../foundation/table/RovingRows.tsx'
import { ListSearch } from '../../library/browser/ListSearch.tsx'
import { SortDirectionButton } from '../../library/browser/SortDirectionButton.tsx'
import { PaletteCard } from './PaletteCard.tsx'
import { PaletteSortField } from './PaletteSortField.tsx'
import { PaletteTypeFilter } from './PaletteTypeFilter.tsx'
import { SidebarFilterNote } from './SidebarFilterNote.tsx'
import { usePalette } from './usePalette.ts'

interface PaletteProps {
  /** A set is built of prompts. */
  isSet: boolean
  /** That of the set. */
  libraryId: string
  /** Always the same function. */
  onAdd: (kind: EntityType, id: string) => void
}

/** What can be put on the canvas; not drawn anew while something is written there. */
export const Palette = memo(({ isSet, ...props }: PaletteProps) => {
  const { blocks, loading } = useAppData()
  function content() {
    if (loading) return <p className="px-4 text-text-3">Loading…</p>
    if (!isSet && blocks.length === 0) {
      return <p className="px-4 text-text-3">No blocks yet. Create some on the Blocks screen.</p>
    }
    return <PaletteList isSet={isSet} {...props} />
  }
  return (
    <section aria-labelledby="palette-title" className="@container/palette flex h-full flex-col">
      <h2 id="palette-title" className="px-4 pt-3 pb-2.5 font-medium">
        {isSet ? 'Prompts' : 'Blocks'}
      </h2>
      {content()}
    </section>
  )
})

function PaletteList({ isSet, libraryId, onAdd }: PaletteProps) {
  const { blockTypes } = useAppData().config
  const area = useRef<HTMLDivElement>(null)
  const palette = usePalette(isSet ? 'prompt' : 'block', libraryId)

  const sorting = (
    <>
      <PaletteSortField
        keys={palette.sortKeys}
        value={palette.sortKey}
        onChange={palette.updateSortKey}
      />
      <SortDirectionButton {...palette} />
    </>
  )

  return (
    <>
      <div className="flex flex-col gap-2 px-4 pb-2">
        <div className="flex gap-1">
          <ListSearch {...palette} found={palette.sortedRows.length} className="min-w-0 flex-1" />
          {isSet && sorting}
        </div>
        {!isSet && (
          <div className="flex gap-1">
            <PaletteTypeFilter
              types={blockTypes}
              selected={palette.types}
              onChange={palette.chooseTypes}
            />
            {sorting}
          </div>
        )}
        <SidebarFilterNote isSet={isSet} filters={palette.sidebar} onShowAll={palette.showAll} />
      </div>
      <RovingRows className="min-h-0 flex-1">
        <KeptScroller name="palette" list={palette.shownList} className="h-full scrolls-2 pb-2">
          <div ref={area}>
            {palette.pageRows.map((entry) => (
              <PaletteCard
                key={entry.key}
                entry={entry}
                onAdd={() => onAdd(entry.kind, entry.id)}
              />
            ))}
          </div>
          <NameHint
            area={area}
            textOf={(rowKey) => {
              const name = palette.pageRows.find(({ key }) => key === rowKey)?.name
              return `${name}\nDouble-click to add to the ${isSet ? 'prompt set' : 'canvas'}`
            }}
          />
          {palette.sortedRows.length === 0 && (
            <p className="px-2 pt-1 text-text-3">{emptyMessage(isSet, palette.query)}</p>
          )}
        </KeptScroller>
      </RovingRows>
      <Pagination
        {...palette}
        totalItems={palette.sortedRows.length}
        onPageChange={palette.setPage}
        onPageSizeChange={palette.handlePageSizeChange}
      />
    </>
  )
}

function emptyMessage(isSet: boolean, query: string): string {
  if (!isSet) return 'No blocks match the current filters.'
  return query.trim() === ''
    ? 'No prompts to add here yet. A prompt set uses the prompts of its own library, but not Skills, documents or other sets.'
    : 'No prompts match the current filters.'
}

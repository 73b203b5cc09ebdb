/*
 * Lays entries out as a responsive grid of tiles, either one section per group or a single grid.
 * Without groups, leading tiles may stand above the entries; of these only the lines in sight are
 * drawn, while height and padding stand in for the rest.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useLinesInSight } from '../../foundation/longLists/useLinesInSight.ts'
import type { LeadingItems, TileGroup } from '../contracts.ts'
import type { ArtifactEntry } from '../entries/entries.ts'
import { indexes } from './LeadingRows.tsx'

const LEADING_TILE_HEIGHT = 44
/**
 * Has to equal the gap-2.5 of GRID, which is 10 pixels at Tailwind's default spacing; otherwise
 * the computed line height drifts from the drawn lines.
 */
const TILE_GAP = 10

const GRID =
  'grid grid-cols-1 gap-2.5 @min-[520px]:grid-cols-2 @min-[900px]:grid-cols-3 @min-[1280px]:grid-cols-4'

interface TileViewProps {
  entries: ArtifactEntry[]
  /** Null: one grid without headings. */
  groups: TileGroup[] | null
  /**
   * Ignored when there are groups.
   */
  leadingItems: LeadingItems | undefined
  drawEntry: (entry: ArtifactEntry) => ReactNode
}

export function TileView({ entries, groups, leadingItems, drawEntry }: TileViewProps) {
  return (
    <div className="pt-3 pr-3 pl-5">
      {groups ? (
        groups
          .filter((group) => group.entries.length > 0)
          .map(({ key, label, entries }) => (
            <section key={key} aria-label={label} className="mb-5">
              <h2 className="mb-2 font-medium text-text-3">{label}</h2>
              <div className={GRID}>{entries.map(drawEntry)}</div>
            </section>
          ))
      ) : (
        <>
          {leadingItems && <LeadingTiles items={leadingItems} />}
          <div className={GRID}>{entries.map(drawEntry)}</div>
        </>
      )}
    </div>
  )
}

function LeadingTiles({ items: { count, tileAt } }: { items: LeadingItems }) {
  const grid = useRef<HTMLDivElement>(null)
  const [columns, setColumns] = useState(1)
  const lineHeight = LEADING_TILE_HEIGHT + TILE_GAP
  const lines = Math.ceil(count / columns)
  const { first, end } = useLinesInSight(grid, lines, lineHeight)

  useLayoutEffect(() => {
    const element = grid.current
    if (!element) return
    const sizes = new ResizeObserver(() => {
      // The computed value lists the width of each track, so "200px 200px" splits into 2 columns.
      const { gridTemplateColumns } = getComputedStyle(element)
      flushSync(() => setColumns(gridTemplateColumns.split(' ').length))
    })
    // Observing also reports once at the start, which replaces the initial guess of 1 column.
    sizes.observe(element)
    return () => sizes.disconnect()
  }, [])

  return (
    <div
      ref={grid}
      className={GRID}
      style={{
        height: lines * lineHeight,
        paddingTop: first * lineHeight,
        gridAutoRows: LEADING_TILE_HEIGHT,
      }}
    >
      {indexes(first * columns, Math.min(count, end * columns)).map(tileAt)}
    </div>
  )
}

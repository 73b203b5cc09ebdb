import { type RefObject, useDeferredValue, useLayoutEffect, useRef } from 'react'
import { rowMajor } from '../../shared/home/moves.ts'
import { cellKey, cellsFor } from '../../shared/home/places.ts'
import { type HomeWidget, WIDGET_TYPE_LABELS } from '../../shared/home/widgets.ts'
import { DragArea } from '../foundation/dragging/DragArea.tsx'
import { KeptScroller } from '../foundation/state/KeptScroller.tsx'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'
import { type HeldWidget, useDropPreview } from './useDropPreview.ts'
import type { HomeLayout } from './useHomeLayout.ts'
import { WidgetCard } from './WidgetCard.tsx'
import { widgetOf } from './widgets.ts'

const ROW_HEIGHT = 280
const COLUMN_WIDTH = 320
const EDGE = 20
/** It stands in the right edge. */
const SCROLL_BAR = 8
/** From so many items on, the cards come first and then what they show: the click isn't held up. */
const LARGE_LIBRARY = 2000

/** The cells of Home with the widgets on them, which are dragged from cell to cell. */
export function HomeGrid({ layout }: { layout: HomeLayout }) {
  const { features } = useSettings().settings
  const { blocks, prompts } = useAppData()
  const { widgets, grid } = layout
  const showsBodies = useDeferredValue(true, blocks.length + prompts.length < LARGE_LIBRARY)
  const area = useRef<HTMLDivElement>(null)
  const { markLanding, cellAt, outline } = useDropPreview(area, layout)

  useNewWidgetInView(area, widgets)

  function drop(held: HeldWidget, point: { x: number; y: number }) {
    const cell = cellAt(held, point)
    if (cell) layout.moveWidget(held.id, cell)
  }

  return (
    <DragArea
      preview={({ type }: HeldWidget) => ({ name: WIDGET_TYPE_LABELS[type] })}
      markLanding={markLanding}
      onDrop={drop}
    >
      <KeptScroller
        name="grid"
        className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]"
      >
        <div
          ref={area}
          tabIndex={-1}
          style={{
            gridTemplateColumns: `repeat(${grid.columns}, minmax(0, 1fr))`,
            gridAutoRows: ROW_HEIGHT,
            maxWidth: grid.columns * COLUMN_WIDTH + 2 * EDGE - SCROLL_BAR,
            padding: `0 ${EDGE - SCROLL_BAR}px ${EDGE}px ${EDGE}px`,
          }}
          // A card that is dragged over the edge makes nothing longer.
          className="relative isolate grid gap-3 overflow-clip outline-none"
        >
          {cellsFor({ row: 0, col: 0 }, { rows: grid.rows, cols: grid.columns }).map((cell) => (
            // biome-ignore lint/a11y/useSemanticElements: it groups no fields
            <div
              key={cellKey(cell)}
              role="group"
              aria-label={`Grid position row ${cell.row + 1} column ${cell.col + 1}`}
              data-cell={cellKey(cell)}
              style={{ gridArea: `${cell.row + 1} / ${cell.col + 1}` }}
              className="rounded-card border border-dashed border-line data-[drop-target=invalid]:border-ember-line data-[drop-target=invalid]:bg-ember-tint data-[drop-target=valid]:border-accent data-[drop-target=valid]:bg-tint"
            />
          ))}
          {/* In this order the keyboard goes through them. */}
          {widgets.toSorted(rowMajor).map((widget) => {
            const Body = widgetOf(widget.type, features)
            return (
              Body && (
                <WidgetCard key={widget.id} widget={widget} layout={layout}>
                  {showsBodies && (
                    <Body
                      widget={widget}
                      onConfigChange={(change) => layout.updateWidgetConfig(widget.id, change)}
                    />
                  )}
                </WidgetCard>
              )
            )
          })}
          <div
            ref={outline}
            // Beside the grid's own layout, which would otherwise be done anew at each step.
            className="pointer-events-none invisible absolute inset-0 z-2 grid place-items-center rounded-card border-2 border-dashed border-accent data-drop-preview:visible data-[drop-preview=invalid]:border-ember"
          >
            <p className="hidden rounded-row bg-ember-tint px-2.5 py-1 font-medium text-ember in-data-[drop-preview=invalid]:block">
              No room to move this here
            </p>
          </div>
        </div>
      </KeptScroller>
    </DragArea>
  )
}

/** A widget that is added takes the first free place, which may be out of sight. */
function useNewWidgetInView(area: RefObject<HTMLElement | null>, widgets: readonly HomeWidget[]) {
  const known = useRef<ReadonlySet<string>>(null)
  useLayoutEffect(() => {
    const added = widgets.find(({ id }) => known.current?.has(id) === false)
    known.current = new Set(widgets.map(({ id }) => id))
    if (!added) return
    const card = area.current?.querySelector(`[data-widget="${CSS.escape(added.id)}"]`)
    card?.scrollIntoView({ block: 'nearest' })
  }, [area, widgets])
}

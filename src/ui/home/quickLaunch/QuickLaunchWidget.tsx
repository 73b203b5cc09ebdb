/*
 * Draws the tiles of one widget as a grid of buttons that start something new when clicked. The
 * stored layout gives the columns and rows, shownTiles cuts the wanted tiles to the cells there
 * are, and TILES supplies name, icon and action. In a card narrower than 16rem the classes turn
 * the grid into a flex column, where the inline templates have no effect.
 */
import { cn } from '../../foundation/controls/cn.ts'
import { useNavigation } from '../../foundation/state/useNavigation.tsx'
import { EmptyWidget } from '../EmptyWidget.tsx'
import type { WidgetProps } from '../widgetProps.ts'
import { shownTiles } from './tileLayout.ts'
import { TILES } from './tiles.ts'
import { useQuickLaunch } from './useQuickLaunch.ts'

/** Large buttons that begin something new. In a narrow card they are lines. */
export function QuickLaunchWidget({ widget }: WidgetProps) {
  const navigation = useNavigation()
  const { layout, isAvailable } = useQuickLaunch(widget.id)
  const { shown } = shownTiles(layout, isAvailable)
  // One side above 2 is enough for smaller text and icons: 2 by 2 is roomy, while 3 by 1 is dense
  // although it has fewer cells.
  const isDense = Math.max(layout.columns, layout.rows) > 2
  // No tile is both checked and available: the checked ones may all belong to switched-off
  // features.
  if (shown.length === 0) {
    return <EmptyWidget>No tiles to show. Open Customize to turn some on.</EmptyWidget>
  }
  return (
    <div
      style={{
        gridTemplateColumns: `repeat(${layout.columns}, minmax(0, 1fr))`,
        // Where the names need more, the card scrolls.
        gridTemplateRows: `repeat(${layout.rows}, minmax(min-content, 1fr))`,
      }}
      className="grid min-h-0 flex-1 gap-2 overflow-y-auto px-4 pt-1 pb-4 @max-[16rem]/widget:flex @max-[16rem]/widget:flex-col"
    >
      {shown.map((id) => {
        const { label, icon: Icon, start } = TILES[id]
        return (
          <button
            key={id}
            type="button"
            title={label}
            onClick={() => start(navigation)}
            className={cn(
              'flex min-h-0 min-w-0 flex-col items-center justify-center overflow-hidden rounded-card border border-line-2 bg-outlined p-1 text-center font-medium text-balance transition-colors hover:bg-hover @max-[16rem]/widget:min-h-8 @max-[16rem]/widget:flex-1 @max-[16rem]/widget:flex-row @max-[16rem]/widget:justify-start @max-[16rem]/widget:gap-2 @max-[16rem]/widget:px-2.5',
              isDense ? 'gap-0.5 text-caption' : 'gap-2',
            )}
          >
            <Icon
              aria-hidden
              className={cn('text-accent @max-[16rem]/widget:size-4', !isDense && 'size-5')}
            />
            <span dir="auto" className="@max-[16rem]/widget:truncate">
              {label}
            </span>
          </button>
        )
      })}
    </div>
  )
}

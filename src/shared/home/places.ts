/** Where widgets stand on the Home screen's grid. */
import {
  DEFAULT_GRID,
  defaultWidgetConfig,
  footprintForType,
  footprintOf,
  type GridPos,
  type HomeWidget,
  type WidgetSize,
  type WidgetType,
} from './widgets.ts'

const STARTER_WIDGET_TYPES: readonly WidgetType[] = ['quickLaunch', 'recent', 'favorites']

/** The first Home of a new installation. */
export function seedStarterHomeWidgets(favoritesOn: boolean): HomeWidget[] {
  const widgets: HomeWidget[] = []
  for (const type of STARTER_WIDGET_TYPES) {
    if (type === 'favorites' && !favoritesOn) continue
    const gridPos = findFirstFit(footprintForType(type), widgets)
    if (!gridPos) continue
    widgets.push({ id: crypto.randomUUID(), type, gridPos, config: defaultWidgetConfig(type) })
  }
  return widgets
}

/** The cells that a widget covers, row by row. */
export function cellsFor(topLeft: GridPos, size: WidgetSize): GridPos[] {
  return Array.from({ length: size.rows * size.cols }, (_, n) => ({
    row: topLeft.row + Math.floor(n / size.cols),
    col: topLeft.col + (n % size.cols),
  }))
}

export function cellKey(cell: GridPos): string {
  return `${cell.row},${cell.col}`
}

export function inBounds(cells: readonly GridPos[], grid = DEFAULT_GRID): boolean {
  return cells.every(
    ({ row, col }) => row >= 0 && row < grid.rows && col >= 0 && col < grid.columns,
  )
}

/** Whether a place is inside the grid and free. */
export function isValidPlacement(
  topLeft: GridPos,
  size: WidgetSize,
  widgets: readonly HomeWidget[],
  grid = DEFAULT_GRID,
): boolean {
  const cells = cellsFor(topLeft, size)
  if (!inBounds(cells, grid)) return false
  const taken = new Set(
    widgets.flatMap((widget) =>
      cellsFor(widget.gridPos, footprintOf(widget, grid.columns)).map(cellKey),
    ),
  )
  return !cells.some((cell) => taken.has(cellKey(cell)))
}

/** The first free place, row by row from the top left; null when there is none. */
export function findFirstFit(
  size: WidgetSize,
  widgets: readonly HomeWidget[],
  grid = DEFAULT_GRID,
): GridPos | null {
  const cells = cellsFor({ row: 0, col: 0 }, { rows: grid.rows, cols: grid.columns })
  return cells.find((cell) => isValidPlacement(cell, size, widgets, grid)) ?? null
}

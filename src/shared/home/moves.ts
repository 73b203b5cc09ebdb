/**
 * How widgets make room for each other on Home. Each function gives a whole new layout in the
 * order of the one it was given, or null where what is asked for isn't possible. They work on all
 * stored widgets, those of switched-off features included.
 */
import { FEATURES, type FeatureSwitches } from '../settings/features.ts'
import { cellKey, cellsFor, findFirstFit, inBounds, isValidPlacement } from './places.ts'
import {
  clampWidgetSize,
  footprintOf,
  type Grid,
  type GridPos,
  type HomeWidget,
  isWidgetTypeVisible,
  RESIZABLE_WIDGETS,
  WIDGET_FEATURE,
  WIDGET_TYPE_LABELS,
  type WidgetSize,
  withSizeClampedToGrid,
} from './widgets.ts'

type Layout = readonly HomeWidget[]
/** New places by widget id. */
type Places = ReadonlyMap<string, GridPos>

/** Drops a widget on a cell. What lies there swaps with it, is pushed aside or finds another place. */
export function placeWithCascade(
  layout: Layout,
  id: string,
  cell: GridPos,
  grid: Grid,
): HomeWidget[] | null {
  const moving = layout.find((widget) => widget.id === id)
  if (!moving) return null
  const size = footprintOf(moving, grid.columns)
  const target = clampDropPos(cell, size, grid)
  if (!inBounds(cellsFor(target, size), grid)) return null

  const blockers = layout.filter(
    (other) => other !== moving && overlap(at(other, grid), { cell: target, size }),
  )
  const places =
    blockers.length === 0
      ? new Map([[id, target]])
      : (swap(moving, blockers, target, grid) ??
        cascadePush(layout, moving, target, grid) ??
        displaceBlockers(layout, moving, target, blockers, grid))
  return places && withPlaces(layout, places)
}

/** Null too when the widget has no size of its own. */
export function resizeWithCascade(
  layout: Layout,
  id: string,
  wanted: WidgetSize,
  grid: Grid,
): HomeWidget[] | null {
  const widget = layout.find((widget) => widget.id === id)
  const resizable = widget && RESIZABLE_WIDGETS[widget.type]
  if (!resizable) return null
  const size = clampWidgetSize(wanted, resizable.min, grid)
  const resized = { ...widget, config: resizable.withSize(widget.config, size) }
  const withSize = layout.map((other) => (other === widget ? resized : other))

  const moved = placeWithCascade(withSize, id, resized.gridPos, grid)
  if (moved) return moved
  const others = layout.filter((other) => other !== widget)
  const gridPos = findFirstFit(footprintOf(resized, grid.columns), others, grid)
  return gridPos && withPlaces(withSize, new Map([[id, gridPos]]))
}

/**
 * The layout as it can be drawn: a widget that is stored outside the grid or over another one gets
 * the first free place, if need be in rows below the grid.
 */
export function layoutToDraw(layout: Layout, grid: Grid): Layout {
  const { kept, outside } = partWhatFits(layout, grid)
  if (outside.length === 0) return layout
  const rowsBelow = outside.reduce((rows, it) => rows + footprintOf(it, grid.columns).rows, 0)
  const { places } = findPlaces(kept, outside, { ...grid, rows: grid.rows + rowsBelow })
  return withPlaces(layout, places)
}

type Refit = { widgets: HomeWidget[] } | { unplaced: HomeWidget[] }

/** The layout in a grid of another size, or the widgets that find no place in it. */
export function fitLayoutToGrid(layout: Layout, grid: Grid): Refit {
  const widgets = layout.map((widget) => withSizeClampedToGrid(widget, grid))
  const { kept, outside } = partWhatFits(widgets, grid)
  const aroundThem = findPlaces(kept, outside, grid)
  if (aroundThem.unplaced.length === 0) return { widgets: withPlaces(widgets, aroundThem.places) }
  const anew = findPlaces([], widgets.toSorted(rowMajor), grid)
  if (anew.unplaced.length === 0) return { widgets: withPlaces(widgets, anew.places) }
  const { unplaced } = anew.unplaced.length < aroundThem.unplaced.length ? anew : aroundThem
  return { unplaced }
}

/** Says which widgets have to go before Home can have this size. */
export function gridTooSmallMessage(
  unplaced: Layout,
  { columns, rows }: Grid,
  features: FeatureSwitches,
): string {
  const names = [...Map.groupBy(unplaced, ({ type }) => type)].map(([type, { length }]) => {
    const title = WIDGET_TYPE_LABELS[type]
    const name = length === 1 ? title : `${length} ${title} widgets`
    const feature = WIDGET_FEATURE[type]
    if (!feature || isWidgetTypeVisible(type, features)) return name
    return `${name} (hidden while ${FEATURES[feature].label} is off)`
  })
  const these = unplaced.length === 1 ? 'this widget' : 'these widgets'
  return `Home can't fit all of its widgets in ${columns} columns × ${rows} rows. To use this size, remove ${these} from Home first: ${names.join(', ')}.`
}

/** Where a widget lands: pulled back until it lies inside the grid. */
export function clampDropPos(cell: GridPos, size: WidgetSize, grid: Grid): GridPos {
  return {
    row: Math.max(0, Math.min(cell.row, grid.rows - size.rows)),
    col: Math.max(0, Math.min(cell.col, grid.columns - size.cols)),
  }
}

interface Area {
  cell: GridPos
  size: WidgetSize
}

function at(widget: HomeWidget, grid: Grid, cell = widget.gridPos): Area {
  return { cell, size: footprintOf(widget, grid.columns) }
}

function overlap(a: Area, b: Area): boolean {
  return (
    a.cell.row < b.cell.row + b.size.rows &&
    b.cell.row < a.cell.row + a.size.rows &&
    a.cell.col < b.cell.col + b.size.cols &&
    b.cell.col < a.cell.col + a.size.cols
  )
}

/** Two widgets of one size change places. */
function swap(
  moving: HomeWidget,
  [blocker, ...others]: Layout,
  target: GridPos,
  grid: Grid,
): Places | null {
  const { size } = at(moving, grid)
  const { cell, size: blockersSize } = at(blocker, grid)
  const isLikeIt = size.rows === blockersSize.rows && size.cols === blockersSize.cols
  if (others.length > 0 || !isLikeIt || cellKey(cell) !== cellKey(target)) return null
  const back = at(blocker, grid, moving.gridPos)
  if (!inBounds(cellsFor(back.cell, size), grid) || overlap(back, { cell: target, size })) {
    return null
  }
  return new Map([
    [moving.id, target],
    [blocker.id, moving.gridPos],
  ])
}

/** Pushes what is in the way to where the widget came from, and what is in its way in turn. */
function cascadePush(
  layout: Layout,
  moving: HomeWidget,
  target: GridPos,
  grid: Grid,
): Places | null {
  const places = new Map(layout.map(({ id, gridPos }) => [id, gridPos]))
  places.set(moving.id, target)
  const areaOf = (widget: HomeWidget) => at(widget, grid, places.get(widget.id))
  const push = pushAwayFrom(moving.gridPos, target)

  const pushing = [moving]
  let stepsLeft = layout.length * (grid.rows + grid.columns) * 2
  // The list grows while it is walked through.
  for (const current of pushing) {
    if (stepsLeft-- === 0) return null
    const area = areaOf(current)
    for (const other of layout) {
      if (other === current || other === moving || !overlap(areaOf(other), area)) continue
      const { cell, size } = areaOf(other)
      const next = push(area, { cell, size })
      if (!inBounds(cellsFor(next, size), grid)) return null
      places.set(other.id, next)
      pushing.push(other)
    }
  }
  const isFree = layout.every((it) => it === moving || !overlap(areaOf(it), areaOf(moving)))
  return isFree ? places : null
}

/** Gives where a pushed area goes: right against the pushing one, towards its old place. */
function pushAwayFrom(from: GridPos, to: GridPos): (pushing: Area, pushed: Area) => GridPos {
  if (to.row > from.row) {
    return ({ cell }, pushed) => ({ ...pushed.cell, row: cell.row - pushed.size.rows })
  }
  if (to.row < from.row || to.col === from.col) {
    return ({ cell, size }, pushed) => ({ ...pushed.cell, row: cell.row + size.rows })
  }
  if (to.col > from.col) {
    return ({ cell }, pushed) => ({ ...pushed.cell, col: cell.col - pushed.size.cols })
  }
  return ({ cell, size }, pushed) => ({ ...pushed.cell, col: cell.col + size.cols })
}

/** Finds the nearest free place for each widget that is in the way, the largest first. */
function displaceBlockers(
  layout: Layout,
  moving: HomeWidget,
  target: GridPos,
  blockers: Layout,
  grid: Grid,
): Places | null {
  const placed = layout.filter((widget) => !blockers.includes(widget))
  placed[placed.indexOf(moving)] = { ...moving, gridPos: target }
  const places = new Map([[moving.id, target]])
  const cells = cellsFor({ row: 0, col: 0 }, { rows: grid.rows, cols: grid.columns })

  const areaOf = (widget: HomeWidget) => {
    const { rows, cols } = footprintOf(widget, grid.columns)
    return rows * cols
  }
  for (const blocker of blockers.toSorted((a, b) => areaOf(b) - areaOf(a))) {
    const distance = ({ row, col }: GridPos) =>
      Math.abs(row - blocker.gridPos.row) + Math.abs(col - blocker.gridPos.col)
    const size = footprintOf(blocker, grid.columns)
    const [gridPos] = cells
      .filter((cell) => isValidPlacement(cell, size, placed, grid))
      .sort((a, b) => distance(a) - distance(b)) // of equal ones the first in reading order
    if (!gridPos) return null
    places.set(blocker.id, gridPos)
    placed.push({ ...blocker, gridPos })
  }
  return places
}

/** In reading order: those that can stay where they are, and those that can't. */
function partWhatFits(layout: Layout, grid: Grid) {
  const kept: HomeWidget[] = []
  const outside: HomeWidget[] = []
  for (const widget of layout.toSorted(rowMajor)) {
    const fits = isValidPlacement(widget.gridPos, footprintOf(widget, grid.columns), kept, grid)
    ;(fits ? kept : outside).push(widget)
  }
  return { kept, outside }
}

/** The first free place for each widget, in their order, around those that have theirs. */
function findPlaces(settled: Layout, widgets: Layout, grid: Grid) {
  const placed = [...settled]
  const places = new Map<string, GridPos>()
  const unplaced: HomeWidget[] = []
  for (const widget of widgets) {
    const gridPos = findFirstFit(footprintOf(widget, grid.columns), placed, grid)
    if (gridPos) {
      places.set(widget.id, gridPos)
      placed.push({ ...widget, gridPos })
    } else unplaced.push(widget)
  }
  return { places, unplaced }
}

function withPlaces(layout: Layout, places: Places): HomeWidget[] {
  return layout.map((widget) => {
    const gridPos = places.get(widget.id)
    return gridPos ? { ...widget, gridPos } : widget
  })
}

/** In reading order. */
export function rowMajor({ gridPos: a }: HomeWidget, { gridPos: b }: HomeWidget): number {
  return a.row - b.row || a.col - b.col
}

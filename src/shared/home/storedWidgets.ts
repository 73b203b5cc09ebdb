/**
 * The Home layout as it is read from the settings. It may come from an older version,
 * another computer or a restored file, so nothing about it is taken for granted: what
 * is handed out always passes the check that a save of the same layout must pass.
 */
import { isPlainObject } from '../isPlainObject.ts'
import { findFirstFit } from './places.ts'
import {
  ACTIVITY_PERIODS,
  clampWidgetSize,
  DEFAULT_GRAPH_SHOW,
  DEFAULT_GRID,
  defaultWidgetConfig,
  footprintForType,
  GRAPH_MIN_SIZE,
  GRAPH_SPEED_MAX,
  GRAPH_SPEED_MIN,
  GRID_COLS,
  GRID_COLS_MAX,
  GRID_COLS_MIN,
  GRID_ROWS,
  GRID_ROWS_MAX,
  GRID_ROWS_MIN,
  type Grid,
  type GridPos,
  type HomeWidget,
  type KindFilter,
  SANKEY_MIN_SIZE,
  type StatsSelection,
  WIDGET_FOOTPRINTS,
  WIDGET_SORT_DIRECTIONS,
  WIDGET_SORT_KEYS,
  WIDGET_TYPES,
  type WidgetConfig,
  type WidgetSize,
  type WidgetType,
} from './widgets.ts'

// What a widget stored without these fields gets. It differs from a new widget:
// documents came later, and an older layout says nothing about them.
const OLDER_KIND_FILTER: KindFilter = { block: true, dynamicPrompt: true, staticPrompt: true }
const OLDER_STATS_SELECTION: StatsSelection = {
  blockCount: true,
  dynamicPromptCount: true,
  staticPromptCount: true,
  blockToDynamicRatio: true,
  blocksReusedCount: false,
  avgPromptsPerUsedBlock: false,
  libraryReusedPercent: false,
  favoriteCount: false,
  variableCount: false,
}

export function clampGridSize(columns: unknown, rows: unknown): Grid {
  return {
    columns: Math.min(Math.max(wholeOr(columns, GRID_COLS), GRID_COLS_MIN), GRID_COLS_MAX),
    rows: Math.min(Math.max(wholeOr(rows, GRID_ROWS), GRID_ROWS_MIN), GRID_ROWS_MAX),
  }
}

/**
 * The widgets of a stored layout, those with a place first. Widgets without one come
 * from before Home had a grid: they get the first free places in their old order, and
 * those that find none are left out, as are entries that are no widget.
 */
export function normalizeLegacyHomeWidgets(stored: unknown, grid = DEFAULT_GRID): HomeWidget[] {
  const placed: HomeWidget[] = []
  const unplaced: { id: string; type: WidgetType; order: number; config: WidgetConfig }[] = []
  for (const entry of Array.isArray(stored) ? stored : []) {
    if (!isPlainObject(entry)) continue
    const { id, gridPos } = entry
    const type = WIDGET_TYPES.find((known) => known === entry.type)
    if (typeof id !== 'string' || type === undefined) continue
    const config = withConfigDefaults(type, entry.config, grid)
    if (isGridPos(gridPos)) {
      placed.push({ id, type, gridPos: { row: gridPos.row, col: gridPos.col }, config })
    } else {
      unplaced.push({ id, type, order: Number(entry.order) || 0, config })
    }
  }

  for (const { id, type, config } of unplaced.sort((a, b) => a.order - b.order)) {
    const gridPos = findFirstFit(footprintForType(type, grid.columns), placed, grid)
    if (gridPos) placed.push({ id, type, gridPos, config })
  }
  return placed
}

/** A complete configuration, with each usable stored value in it. */
export function withConfigDefaults(
  type: WidgetType,
  stored: unknown,
  grid = DEFAULT_GRID,
): WidgetConfig {
  const config = isPlainObject(stored) ? stored : {}
  const defaults = defaultWidgetConfig(type)
  const sankeySize = readSize(
    config.sankeyHeight,
    config.sankeyWidth,
    legacySankeySize(config.sankeyTall),
  )
  const graphSize = readSize(config.graphHeight, config.graphWidth, WIDGET_FOOTPRINTS.graph)
  const sankey = clampWidgetSize(sankeySize, SANKEY_MIN_SIZE, grid)
  const graph = clampWidgetSize(graphSize, GRAPH_MIN_SIZE, grid)
  return {
    showType: switchOr(config.showType, defaults.showType),
    showMetadata: switchOr(config.showMetadata, defaults.showMetadata),
    sortKey: WIDGET_SORT_KEYS.find((key) => key === config.sortKey) ?? defaults.sortKey,
    sortDir: WIDGET_SORT_DIRECTIONS.find((dir) => dir === config.sortDir) ?? defaults.sortDir,
    limit: wholeWithin(config.limit, 1, Number.MAX_SAFE_INTEGER) ?? defaults.limit,
    kindFilter: readSwitches(config.kindFilter, OLDER_KIND_FILTER, 'markdown'),
    statsSelection: readSwitches(config.statsSelection, OLDER_STATS_SELECTION, 'markdownCount'),
    sankeyWidth: sankey.cols,
    sankeyHeight: sankey.rows,
    sankeyReversed: switchOr(config.sankeyReversed, defaults.sankeyReversed),
    activityPeriod:
      ACTIVITY_PERIODS.find((period) => period === config.activityPeriod) ??
      defaults.activityPeriod,
    graphWidth: graph.cols,
    graphHeight: graph.rows,
    graphShow: readSwitches(config.graphShow, DEFAULT_GRAPH_SHOW),
    ...(typeof config.graph3d === 'boolean' && { graph3d: config.graph3d }),
    graphAnimate: switchOr(config.graphAnimate, defaults.graphAnimate),
    graphSpeed:
      wholeWithin(config.graphSpeed, GRAPH_SPEED_MIN, GRAPH_SPEED_MAX) ?? defaults.graphSpeed,
  }
}

/** The flow chart's size in layouts saved while it was only tall or not. */
export function legacySankeySize(sankeyTall: unknown): WidgetSize {
  return { rows: sankeyTall === true ? 2 : 1, cols: WIDGET_FOOTPRINTS.sankey.cols }
}

function isGridPos(value: unknown): value is GridPos {
  if (!isPlainObject(value)) return false
  const isIndex = (index: unknown) => wholeWithin(index, 0, Number.MAX_SAFE_INTEGER) !== null
  return isIndex(value.row) && isIndex(value.col)
}

function readSize(rows: unknown, cols: unknown, fallback: WidgetSize): WidgetSize {
  return { rows: wholeOr(rows, fallback.rows), cols: wholeOr(cols, fallback.cols) }
}

/** The stored switches over their defaults; the one named `optional` is only there when stored. */
function readSwitches<Switches extends object>(
  stored: unknown,
  defaults: Switches,
  optional?: keyof Switches & string,
): Switches {
  if (!isPlainObject(stored)) return { ...defaults }
  const known = [...Object.keys(defaults), ...(optional ? [optional] : [])]
  const set = known.filter((key) => typeof stored[key] === 'boolean')
  return { ...defaults, ...Object.fromEntries(set.map((key) => [key, stored[key]])) }
}

function switchOr(value: unknown, fallback: boolean): boolean {
  return typeof value === 'boolean' ? value : fallback
}

function wholeOr(value: unknown, fallback: number): number {
  return wholeWithin(value, -Infinity, Infinity) ?? fallback
}

function wholeWithin(value: unknown, min: number, max: number): number | null {
  const isWhole = typeof value === 'number' && Number.isInteger(value)
  return isWhole && value >= min && value <= max ? value : null
}

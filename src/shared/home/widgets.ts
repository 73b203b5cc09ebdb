/**
 * The widgets of the Home screen. A widget whose feature is switched off
 * isn't drawn, but it stays in the layout and keeps its cells.
 */
import type { FeatureId, FeatureSwitches } from '../settings/features.ts'

export const WIDGET_TYPES = [
  'favorites',
  'recent',
  'quickLaunch',
  'stats',
  'blockUsage',
  'versionHistory',
  'sankey',
  'graph',
  'aiActivity',
] as const
export const WIDGET_SORT_KEYS = ['name', 'updatedAt', 'rating'] as const
export const WIDGET_SORT_DIRECTIONS = ['asc', 'desc'] as const
export const ACTIVITY_PERIODS = ['month', '30d', 'all'] as const

export type WidgetType = (typeof WIDGET_TYPES)[number]

export type Grid = { columns: number; rows: number }
/** A cell, counted from 0 at the top left. */
export type GridPos = { row: number; col: number }
export type WidgetSize = { rows: number; cols: number }

export type HomeWidget = { id: string; type: WidgetType; gridPos: GridPos; config: WidgetConfig }

/** Every widget carries all of these, whatever its type, and reads those it needs. */
export type WidgetConfig = {
  showType: boolean
  showMetadata: boolean
  sortKey: (typeof WIDGET_SORT_KEYS)[number]
  sortDir: (typeof WIDGET_SORT_DIRECTIONS)[number]
  limit: number
  kindFilter: KindFilter
  statsSelection: StatsSelection
  sankeyWidth: number
  sankeyHeight: number
  sankeyReversed: boolean
  activityPeriod: (typeof ACTIVITY_PERIODS)[number]
  graphWidth: number
  graphHeight: number
  graphShow: GraphShow
  /** Absent until the person chooses: the graph decides for itself. */
  graph3d?: boolean
  graphAnimate: boolean
  graphSpeed: number
}

export type KindFilter = {
  block: boolean
  dynamicPrompt: boolean
  staticPrompt: boolean
  /** Absent in older layouts, and then on. */
  markdown?: boolean
}

export type StatsSelection = {
  blockCount: boolean
  dynamicPromptCount: boolean
  staticPromptCount: boolean
  /** Absent in older layouts, and then off. */
  markdownCount?: boolean
  blockToDynamicRatio: boolean
  blocksReusedCount: boolean
  avgPromptsPerUsedBlock: boolean
  libraryReusedPercent: boolean
  favoriteCount: boolean
  variableCount: boolean
}

export type GraphShow = {
  blocks: boolean
  dynamicPrompts: boolean
  staticPrompts: boolean
  markdown: boolean
  chats: boolean
  variables: boolean
  tags: boolean
  favorites: boolean
  ratings: boolean
  unconnected: boolean
}

export const GRID_COLS = 3
export const GRID_ROWS = 4
export const GRID_COLS_MIN = 2
export const GRID_COLS_MAX = 5
export const GRID_ROWS_MIN = 2
export const GRID_ROWS_MAX = 12
export const DEFAULT_GRID: Grid = { columns: GRID_COLS, rows: GRID_ROWS }

export const SANKEY_MIN_SIZE: WidgetSize = { rows: 1, cols: 2 }
export const GRAPH_MIN_SIZE: WidgetSize = { rows: 1, cols: 2 }
export const GRAPH_SPEED_MIN = 1
export const GRAPH_SPEED_MAX = 5

export const WIDGET_TYPE_LABELS: Record<WidgetType, string> = {
  favorites: 'Favorites',
  recent: 'Recent',
  quickLaunch: 'Quick Launch',
  stats: 'Stats',
  blockUsage: 'Block Usage',
  versionHistory: 'Version History',
  sankey: 'Blocks → Prompts',
  graph: 'Graph',
  aiActivity: 'AI assist activity',
}

const WIDGET_ADD_MENU_LABELS: Partial<Record<WidgetType, string>> = {
  sankey: 'Blocks → Prompts (Chart)',
  graph: 'Graph (Chart)',
}

export const WIDGET_FOOTPRINTS: Record<WidgetType, WidgetSize> = {
  favorites: { rows: 1, cols: 1 },
  recent: { rows: 1, cols: 1 },
  quickLaunch: { rows: 1, cols: 1 },
  stats: { rows: 1, cols: 1 },
  blockUsage: { rows: 1, cols: 1 },
  versionHistory: { rows: 1, cols: 1 },
  sankey: { rows: 1, cols: 3 },
  graph: { rows: 2, cols: 2 },
  aiActivity: { rows: 1, cols: 2 },
}

export const WIDGET_FEATURE: Partial<Record<WidgetType, FeatureId>> = {
  favorites: 'favoritesRatings',
  versionHistory: 'versionHistory',
  aiActivity: 'aiAssist',
}

type ResizableWidget = {
  min: WidgetSize
  sizeOf: (config: WidgetConfig) => WidgetSize
  withSize: (config: WidgetConfig, size: WidgetSize) => WidgetConfig
}

/** The types that keep a size of their own; every other one has its standard footprint. */
export const RESIZABLE_WIDGETS: Partial<Record<WidgetType, ResizableWidget>> = {
  sankey: {
    min: SANKEY_MIN_SIZE,
    sizeOf: (config) => ({ rows: config.sankeyHeight, cols: config.sankeyWidth }),
    withSize: (config, { rows, cols }) => ({ ...config, sankeyHeight: rows, sankeyWidth: cols }),
  },
  graph: {
    min: GRAPH_MIN_SIZE,
    sizeOf: (config) => ({ rows: config.graphHeight, cols: config.graphWidth }),
    withSize: (config, { rows, cols }) => ({ ...config, graphHeight: rows, graphWidth: cols }),
  },
}

const NO_CAPABILITIES = {
  showType: false,
  showMetadata: false,
  kindFilter: false,
  sortKeyPicker: false,
  sortDir: false,
  limit: false,
  sankeyReversed: false,
  activityPeriod: false,
  graphShow: false,
}

const LIST_CAPABILITIES = {
  ...NO_CAPABILITIES,
  showType: true,
  showMetadata: true,
  kindFilter: true,
  sortKeyPicker: true,
  sortDir: true,
  limit: true,
}

type WidgetCapabilities = typeof NO_CAPABILITIES

/** Which controls a widget's card offers. */
export const WIDGET_CONFIG_CAPABILITIES: Record<WidgetType, WidgetCapabilities> = {
  favorites: LIST_CAPABILITIES,
  recent: LIST_CAPABILITIES,
  quickLaunch: NO_CAPABILITIES,
  stats: NO_CAPABILITIES,
  blockUsage: { ...NO_CAPABILITIES, sortDir: true, limit: true },
  versionHistory: {
    ...NO_CAPABILITIES,
    showType: true,
    kindFilter: true,
    sortDir: true,
    limit: true,
  },
  sankey: { ...NO_CAPABILITIES, sankeyReversed: true },
  graph: { ...NO_CAPABILITIES, graphShow: true },
  aiActivity: { ...NO_CAPABILITIES, activityPeriod: true },
}

export const DEFAULT_GRAPH_SHOW: GraphShow = {
  blocks: true,
  dynamicPrompts: true,
  staticPrompts: true,
  markdown: true,
  chats: true,
  variables: true,
  tags: true,
  favorites: true,
  ratings: true,
  unconnected: true,
}

const SHORT_LISTS: readonly WidgetType[] = ['blockUsage', 'versionHistory', 'sankey']

export function addMenuLabel(type: WidgetType): string {
  return WIDGET_ADD_MENU_LABELS[type] ?? WIDGET_TYPE_LABELS[type]
}

export function isWidgetTypeVisible(type: WidgetType, features: FeatureSwitches): boolean {
  const feature = WIDGET_FEATURE[type]
  return feature === undefined || features[feature]
}

/** The configuration of a widget that the person adds. */
export function defaultWidgetConfig(type: WidgetType): WidgetConfig {
  return {
    showType: true,
    showMetadata: true,
    sortKey: type === 'recent' ? 'updatedAt' : 'name',
    sortDir: 'desc',
    limit: SHORT_LISTS.includes(type) ? 5 : 10,
    kindFilter: { block: true, dynamicPrompt: true, staticPrompt: true, markdown: true },
    statsSelection: {
      blockCount: true,
      dynamicPromptCount: true,
      staticPromptCount: true,
      markdownCount: true,
      blockToDynamicRatio: true,
      blocksReusedCount: false,
      avgPromptsPerUsedBlock: false,
      libraryReusedPercent: false,
      favoriteCount: false,
      variableCount: false,
    },
    sankeyWidth: WIDGET_FOOTPRINTS.sankey.cols,
    sankeyHeight: WIDGET_FOOTPRINTS.sankey.rows,
    sankeyReversed: false,
    activityPeriod: 'month',
    graphWidth: WIDGET_FOOTPRINTS.graph.cols,
    graphHeight: WIDGET_FOOTPRINTS.graph.rows,
    graphShow: { ...DEFAULT_GRAPH_SHOW },
    graphAnimate: true,
    graphSpeed: GRAPH_SPEED_MIN,
  }
}

export function footprintForType(type: WidgetType, columns = GRID_COLS): WidgetSize {
  return clampWidth(WIDGET_FOOTPRINTS[type], columns)
}

export function footprintOf(widget: HomeWidget, columns = GRID_COLS): WidgetSize {
  const resizable = RESIZABLE_WIDGETS[widget.type]
  if (!resizable) return footprintForType(widget.type, columns)
  return clampWidth(resizable.sizeOf(widget.config), columns)
}

export function clampWidgetSize(
  size: WidgetSize,
  min: WidgetSize,
  grid = DEFAULT_GRID,
): WidgetSize {
  return {
    rows: clamp(size.rows, min.rows, grid.rows),
    cols: clamp(size.cols, min.cols, grid.columns),
  }
}

/** The widget with its own size, where it has one, brought within the grid. */
export function withSizeClampedToGrid(widget: HomeWidget, grid = DEFAULT_GRID): HomeWidget {
  const resizable = RESIZABLE_WIDGETS[widget.type]
  if (!resizable) return widget
  const size = resizable.sizeOf(widget.config)
  const clamped = clampWidgetSize(size, resizable.min, grid)
  if (clamped.rows === size.rows && clamped.cols === size.cols) return widget
  return { ...widget, config: resizable.withSize(widget.config, clamped) }
}

function clampWidth(size: WidgetSize, columns: number): WidgetSize {
  return size.cols > columns ? { ...size, cols: columns } : size
}

function clamp(value: number, min: number, max: number): number {
  return Math.min(Math.max(value, min), max)
}

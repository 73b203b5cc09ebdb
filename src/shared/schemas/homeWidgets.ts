/*
 * Checks widgets of the home page and Quick Launch layouts that arrive as untyped data. A widget's
 * config passes a strict object first and then a transform, which fills in sizes and graph
 * settings so that the result is a full `WidgetConfig`. Code behind the schema can therefore read
 * those values without testing for undefined. Keys that no schema names are refused, not dropped,
 * so a new setting has to be added here before it can be saved.
 */
import { z } from 'zod'
import {
  MAX_QUICK_LAUNCH_KEY_LENGTH,
  MAX_QUICK_LAUNCH_LAYOUTS,
  QUICK_LAUNCH_COLS_MAX,
  QUICK_LAUNCH_COLS_MIN,
  QUICK_LAUNCH_ROWS_MAX,
  QUICK_LAUNCH_ROWS_MIN,
} from '../home/quickLaunch.ts'
import { legacySankeySize } from '../home/storedWidgets.ts'
import {
  ACTIVITY_PERIODS,
  DEFAULT_GRAPH_SHOW,
  GRAPH_MIN_SIZE,
  GRAPH_SPEED_MAX,
  GRAPH_SPEED_MIN,
  GRID_COLS_MAX,
  GRID_ROWS_MAX,
  SANKEY_MIN_SIZE,
  WIDGET_FOOTPRINTS,
  WIDGET_SORT_DIRECTIONS,
  WIDGET_SORT_KEYS,
  WIDGET_TYPES,
  type WidgetConfig,
} from '../home/widgets.ts'
import { recordOf } from './record.ts'

/**
 * A filter without `markdown` passes and stays without it: unlike the graph settings, nothing is
 * filled in for it here, so readers have to expect undefined.
 */
const KindFilterSchema = z.strictObject({
  block: z.boolean(),
  dynamicPrompt: z.boolean(),
  staticPrompt: z.boolean(),
  markdown: z.boolean().optional(),
})

const StatsSelectionSchema = z.strictObject({
  blockCount: z.boolean(),
  dynamicPromptCount: z.boolean(),
  staticPromptCount: z.boolean(),
  markdownCount: z.boolean().optional(),
  blockToDynamicRatio: z.boolean(),
  blocksReusedCount: z.boolean(),
  avgPromptsPerUsedBlock: z.boolean(),
  libraryReusedPercent: z.boolean(),
  favoriteCount: z.boolean(),
  variableCount: z.boolean(),
})

/**
 * Any subset passes, such as `{ tags: false }`, and the transform below supplies the rest. An
 * unknown key is still refused, since `partial` keeps the object strict.
 */
const GraphShowSchema = z
  .strictObject({
    blocks: z.boolean(),
    dynamicPrompts: z.boolean(),
    staticPrompts: z.boolean(),
    markdown: z.boolean(),
    chats: z.boolean(),
    variables: z.boolean(),
    tags: z.boolean(),
    favorites: z.boolean(),
    ratings: z.boolean(),
    unconnected: z.boolean(),
  })
  .partial()

// A size may exceed the person's own grid, which can change after it was saved:
// it is brought within that grid when the settings are read.
const WidgetConfigSchema = z
  .strictObject({
    showType: z.boolean(),
    showMetadata: z.boolean(),
    sortKey: z.enum(WIDGET_SORT_KEYS),
    sortDir: z.enum(WIDGET_SORT_DIRECTIONS),
    limit: z.int().min(1),
    kindFilter: KindFilterSchema,
    statsSelection: StatsSelectionSchema,
    sankeyWidth: z.int().min(SANKEY_MIN_SIZE.cols).max(GRID_COLS_MAX).optional(),
    sankeyHeight: z.int().min(SANKEY_MIN_SIZE.rows).max(GRID_ROWS_MAX).optional(),
    sankeyTall: z.boolean().optional(),
    sankeyReversed: z.boolean(),
    activityPeriod: z.enum(ACTIVITY_PERIODS),
    graphWidth: z.int().min(GRAPH_MIN_SIZE.cols).max(GRID_COLS_MAX).optional(),
    graphHeight: z.int().min(GRAPH_MIN_SIZE.rows).max(GRID_ROWS_MAX).optional(),
    graphShow: GraphShowSchema.optional(),
    graph3d: z.boolean().optional(),
    graphAnimate: z.boolean().optional(),
    graphSpeed: z.int().min(GRAPH_SPEED_MIN).max(GRAPH_SPEED_MAX).optional(),
  })
  .transform(({ sankeyTall, ...config }): WidgetConfig => {
    // Used only where a width or height is missing, and for each of them separately: a config with
    // a width but no height keeps its own width. `sankeyTall` was taken out of `config` above, so
    // it ends here and doesn't appear in the result.
    const sankey = legacySankeySize(sankeyTall)
    // `??` replaces only what is missing, so `graphAnimate: false` stays false. In `graphShow` the
    // defaults are spread first, so that saved choices win over them. `graph3d` gets no default
    // and may remain undefined.
    return {
      ...config,
      sankeyWidth: config.sankeyWidth ?? sankey.cols,
      sankeyHeight: config.sankeyHeight ?? sankey.rows,
      graphWidth: config.graphWidth ?? WIDGET_FOOTPRINTS.graph.cols,
      graphHeight: config.graphHeight ?? WIDGET_FOOTPRINTS.graph.rows,
      graphShow: { ...DEFAULT_GRAPH_SHOW, ...config.graphShow },
      graphAnimate: config.graphAnimate ?? true,
      graphSpeed: config.graphSpeed ?? GRAPH_SPEED_MIN,
    }
  })

/**
 * Rows and columns count from 0 and have no upper bound here. Each widget is checked by itself, so
 * nothing at this level compares ids or positions between widgets.
 */
export const HomeWidgetConfigSchema = z.strictObject({
  id: z.string(),
  type: z.enum(WIDGET_TYPES),
  gridPos: z.strictObject({ row: z.int().min(0), col: z.int().min(0) }),
  config: WidgetConfigSchema,
})

const QuickLaunchLayoutSchema = z.strictObject({
  columns: z.int().min(QUICK_LAUNCH_COLS_MIN).max(QUICK_LAUNCH_COLS_MAX),
  rows: z.int().min(QUICK_LAUNCH_ROWS_MIN).max(QUICK_LAUNCH_ROWS_MAX),
  // More tiles than there are, under any name: a newer version may know others.
  tiles: z.array(z.strictObject({ id: z.string().min(1).max(40), show: z.boolean() })).max(40),
})

/**
 * `recordOf` checks the length of each key, and the number of layouts is counted on the finished
 * record. A layout called "__proto__" is kept as a member, so it counts too. An empty record
 * passes.
 */
export const QuickLaunchLayoutsSchema = recordOf(
  QuickLaunchLayoutSchema,
  z.string().min(1).max(MAX_QUICK_LAUNCH_KEY_LENGTH),
).refine(
  (layouts) => Object.keys(layouts).length <= MAX_QUICK_LAUNCH_LAYOUTS,
  'Too many Quick Launch layouts',
)

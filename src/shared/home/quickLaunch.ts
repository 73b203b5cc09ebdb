/** The tiles of a Quick Launch widget, each of which starts one kind of item, and their stored layout. */
import { isPlainObject } from '../isPlainObject.ts'

const QUICK_LAUNCH_TILE_IDS = [
  'block',
  'dynamicPrompt',
  'staticPrompt',
  'chat',
  'document',
  'promptSet',
  'folder',
  'variable',
  'skill',
] as const

export type QuickLaunchTileId = (typeof QUICK_LAUNCH_TILE_IDS)[number]
type QuickLaunchTile = { id: QuickLaunchTileId; show: boolean }
/** The tiles in display order: every one of them once, shown or not. */
export type QuickLaunchLayout = { columns: number; rows: number; tiles: QuickLaunchTile[] }
/** The layouts by the id of their widget; a widget without one has the default layout. */
export type QuickLaunchLayouts = Record<string, QuickLaunchLayout>

export const QUICK_LAUNCH_COLS_MIN = 1
export const QUICK_LAUNCH_COLS_MAX = 4
export const QUICK_LAUNCH_ROWS_MIN = 1
export const QUICK_LAUNCH_ROWS_MAX = 4
export const MAX_QUICK_LAUNCH_LAYOUTS = 200
export const MAX_QUICK_LAUNCH_KEY_LENGTH = 100

const DEFAULT_COLUMNS = 2
const DEFAULT_ROWS = 2
const DEFAULT_SHOWN: readonly QuickLaunchTileId[] = [
  'block',
  'dynamicPrompt',
  'staticPrompt',
  'chat',
]

export function defaultQuickLaunchLayout(): QuickLaunchLayout {
  return {
    columns: DEFAULT_COLUMNS,
    rows: DEFAULT_ROWS,
    tiles: QUICK_LAUNCH_TILE_IDS.map((id) => ({ id, show: DEFAULT_SHOWN.includes(id) })),
  }
}

function isTileId(value: unknown): value is QuickLaunchTileId {
  return (QUICK_LAUNCH_TILE_IDS as readonly unknown[]).includes(value)
}

/** A complete layout made of whatever is usable in a stored one. */
export function normalizeQuickLaunchLayout(stored: unknown): QuickLaunchLayout {
  const layout = defaultQuickLaunchLayout()
  if (!isPlainObject(stored)) return layout

  const tiles = new Map<QuickLaunchTileId, QuickLaunchTile>()
  for (const tile of Array.isArray(stored.tiles) ? stored.tiles : []) {
    if (!isPlainObject(tile) || !isTileId(tile.id) || tiles.has(tile.id)) continue
    tiles.set(tile.id, { id: tile.id, show: tile.show === true })
  }
  for (const tile of layout.tiles) {
    if (!tiles.has(tile.id)) tiles.set(tile.id, tile)
  }
  return {
    columns: clampCount(
      stored.columns,
      QUICK_LAUNCH_COLS_MIN,
      QUICK_LAUNCH_COLS_MAX,
      layout.columns,
    ),
    rows: clampCount(stored.rows, QUICK_LAUNCH_ROWS_MIN, QUICK_LAUNCH_ROWS_MAX, layout.rows),
    tiles: [...tiles.values()],
  }
}

/** The stored layouts, as many as a save accepts: the interface always saves all of them. */
export function normalizeQuickLaunchLayouts(stored: unknown): QuickLaunchLayouts {
  const entries = isPlainObject(stored) ? Object.entries(stored) : []
  return Object.fromEntries(
    entries
      .filter(([id]) => id !== '' && id.length <= MAX_QUICK_LAUNCH_KEY_LENGTH)
      .slice(0, MAX_QUICK_LAUNCH_LAYOUTS)
      .map(([id, layout]) => [id, normalizeQuickLaunchLayout(layout)]),
  )
}

function clampCount(value: unknown, min: number, max: number, fallback: number): number {
  if (typeof value !== 'number' || !Number.isInteger(value)) return fallback
  return Math.min(Math.max(value, min), max)
}

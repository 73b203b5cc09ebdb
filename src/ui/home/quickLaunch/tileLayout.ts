import type { QuickLaunchLayout, QuickLaunchTileId } from '../../../shared/home/quickLaunch.ts'

/** Tiles of switched-off features keep their place, unseen. */
type IsAvailable = (id: QuickLaunchTileId) => boolean

export function availableTiles({ tiles }: QuickLaunchLayout, isAvailable: IsAvailable) {
  return tiles.filter(({ id }) => isAvailable(id))
}

/** Those that the person wants to see, and those of them that have room. */
export function shownTiles(layout: QuickLaunchLayout, isAvailable: IsAvailable) {
  const wanted = availableTiles(layout, isAvailable)
    .filter(({ show }) => show)
    .map(({ id }) => id)
  return { wanted, shown: wanted.slice(0, layout.columns * layout.rows) }
}

export function withTileShown(
  layout: QuickLaunchLayout,
  id: QuickLaunchTileId,
  show: boolean,
): QuickLaunchLayout {
  return {
    ...layout,
    tiles: layout.tiles.map((tile) => (tile.id === id ? { ...tile, show } : tile)),
  }
}

/** A tile changes places with the next available one in that direction. */
export function withTileMoved(
  layout: QuickLaunchLayout,
  id: QuickLaunchTileId,
  step: -1 | 1,
  isAvailable: IsAvailable,
): QuickLaunchLayout {
  const available = availableTiles(layout, isAvailable)
  const index = available.findIndex((tile) => tile.id === id)
  const tile = available[index]
  const neighbour = available[index + step]
  if (!tile || !neighbour) return layout
  const swapped = new Map([
    [tile, neighbour],
    [neighbour, tile],
  ])
  return { ...layout, tiles: layout.tiles.map((it) => swapped.get(it) ?? it) }
}

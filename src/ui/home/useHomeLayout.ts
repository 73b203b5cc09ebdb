import { useState } from 'react'
import { layoutToDraw, placeWithCascade, resizeWithCascade } from '../../shared/home/moves.ts'
import { findFirstFit } from '../../shared/home/places.ts'
import {
  addMenuLabel,
  defaultWidgetConfig,
  footprintForType,
  footprintOf,
  type Grid,
  type GridPos,
  type HomeWidget,
  type WidgetConfig,
  type WidgetSize,
  type WidgetType,
  withSizeClampedToGrid,
} from '../../shared/home/widgets.ts'
import type { AppSettings } from '../../shared/settings/defaults.ts'
import { announce } from '../foundation/announce.ts'
import { useSettingChange } from '../foundation/settings/useSettingChange.ts'
import { useSettings } from '../foundation/state/useSettings.tsx'

/** A change of a widget's configuration, as a function of the one that is stored by then. */
export type ConfigChange = (config: WidgetConfig) => WidgetConfig

/**
 * All that Home changes in its layout. Changes wait for each other: each one works on what the last
 * one has left, also if another computer has changed it meanwhile.
 */
export interface HomeLayout {
  /** Each on cells of its own, those of switched-off features included. */
  widgets: readonly HomeWidget[]
  grid: Grid
  addWidget: (type: WidgetType) => Promise<unknown>
  moveWidget: (id: string, cell: GridPos) => Promise<unknown>
  /** What isn't named stays as it is by then. Gives whether there was room. */
  resizeWidget: (id: string, size: Partial<WidgetSize>) => Promise<boolean>
  updateWidgetConfig: (id: string, change: ConfigChange) => Promise<unknown>
  /** Takes its Quick Launch tiles along. */
  removeWidget: (id: string) => Promise<unknown>
}

type LayoutEdit = (widgets: readonly HomeWidget[], grid: Grid) => HomeWidget[] | null

export function useHomeLayout(): HomeLayout {
  const { settings } = useSettings()
  const change = useSettingChange()
  const { widgets, grid } = storedLayout(settings)
  /** A dropped widget doesn't jump back while its new place is being stored. */
  const [dropped, setDropped] = useState<readonly HomeWidget[] | null>(null)

  async function edit(newLayout: LayoutEdit): Promise<boolean> {
    let hasRoom = false
    await change((latest) => {
      const { widgets, grid } = storedLayout(latest)
      const homeWidgets = newLayout(widgets, grid)
      hasRoom = homeWidgets !== null
      return homeWidgets ? { homeWidgets } : {}
    })
    return hasRoom
  }

  return {
    widgets: dropped ?? widgets,
    grid,
    async addWidget(type) {
      const hasRoom = await edit((widgets, grid) => withNewWidget(widgets, type, grid))
      if (hasRoom) announce(`${addMenuLabel(type)} added`)
    },
    async moveWidget(id, cell) {
      const moved = placeWithCascade(dropped ?? widgets, id, cell, grid)
      if (moved) setDropped(moved)
      await edit((widgets, grid) => placeWithCascade(widgets, id, cell, grid))
      // Unless the next one was dropped meanwhile.
      setDropped((latest) => (latest === moved ? null : latest))
    },
    resizeWidget: (id, size) =>
      edit((widgets, grid) => {
        const widget = widgets.find((it) => it.id === id)
        if (!widget) return null
        const wanted = { ...footprintOf(widget, grid.columns), ...size }
        return resizeWithCascade(widgets, id, wanted, grid)
      }),
    updateWidgetConfig: (id, change) =>
      edit((widgets) =>
        widgets.map((it) => (it.id === id ? { ...it, config: change(it.config) } : it)),
      ),
    async removeWidget(id) {
      await change((latest) => {
        const homeWidgets = latest.homeWidgets.filter((widget) => widget.id !== id)
        const { [id]: tiles, ...quickLaunchLayouts } = latest.quickLaunchLayouts
        return tiles ? { homeWidgets, quickLaunchLayouts } : { homeWidgets }
      })
      announce('Removed')
    },
  }
}

function storedLayout({ homeWidgets, homeGridColumns, homeGridRows }: AppSettings) {
  const grid = { columns: homeGridColumns, rows: homeGridRows }
  return { widgets: layoutToDraw(homeWidgets, grid), grid }
}

function withNewWidget(
  widgets: readonly HomeWidget[],
  type: WidgetType,
  grid: Grid,
): HomeWidget[] | null {
  const gridPos = findFirstFit(footprintForType(type, grid.columns), widgets, grid)
  if (!gridPos) return null
  const widget = { id: crypto.randomUUID(), type, gridPos, config: defaultWidgetConfig(type) }
  return [...widgets, withSizeClampedToGrid(widget, grid)]
}

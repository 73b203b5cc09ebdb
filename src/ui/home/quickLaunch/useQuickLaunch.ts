/*
 * Reads one widget's tile layout from the settings and offers the ways to change it. Layouts are
 * kept by widget id, and an edit or reset leaves those of other widgets as they are.
 */
import {
  defaultQuickLaunchLayout,
  type QuickLaunchLayout,
  type QuickLaunchTileId,
} from '../../../shared/home/quickLaunch.ts'
import { useSettingChange } from '../../foundation/settings/useSettingChange.ts'
import { useSettings } from '../../foundation/state/useSettings.tsx'
import { isTileAvailable } from './tiles.ts'

/** The tiles of one widget. Without a stored layout it has the default one. */
export function useQuickLaunch(widgetId: string) {
  const { quickLaunchLayouts, features } = useSettings().settings
  const change = useSettingChange()
  const layout = quickLaunchLayouts[widgetId] ?? defaultQuickLaunchLayout()
  // Compared as text, so a stored layout that was edited back to the default counts as default
  // too, given the same order of fields.
  return {
    layout,
    isDefault: JSON.stringify(layout) === JSON.stringify(defaultQuickLaunchLayout()),
    isAvailable: (id: QuickLaunchTileId) => isTileAvailable(id, features),
    edit: (newLayout: (latest: QuickLaunchLayout) => QuickLaunchLayout) =>
      change(({ quickLaunchLayouts: latest }) => ({
        quickLaunchLayouts: {
          ...latest,
          [widgetId]: newLayout(latest[widgetId] ?? defaultQuickLaunchLayout()),
        },
      })),
    // Drops the widget's entry instead of storing a copy of the default, so the fallback applies
    // again.
    reset: () =>
      change(({ quickLaunchLayouts: { [widgetId]: _, ...quickLaunchLayouts } }) => ({
        quickLaunchLayouts,
      })),
  }
}

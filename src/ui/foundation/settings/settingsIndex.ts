import { type FeatureSwitches, isFeatureOn } from '../../../shared/settings/features.ts'
import {
  type PaneId,
  SETTINGS_PANES,
  type SettingId,
  type SettingsPane,
  type SettingsTab,
} from './panes.ts'

export type Setting = SettingsPane['rows'][number] & { pane: PaneId }

/** Every setting, pane by pane. */
export const SETTINGS: readonly Setting[] = SETTINGS_PANES.flatMap(({ id, rows }) =>
  rows.map((row) => ({ ...row, pane: id })),
)

const byId = new Map(SETTINGS.map((setting) => [setting.id, setting]))

export function getSetting(id: SettingId): Setting {
  const setting = byId.get(id)
  if (!setting) throw new Error(`Unknown setting: ${id}`)
  return setting
}

export function getPane(id: PaneId): SettingsPane {
  return SETTINGS_PANES.find((pane) => pane.id === id)!
}

export function visibleTabs(id: PaneId, features: FeatureSwitches): readonly SettingsTab[] {
  const { tabs = [] } = getPane(id)
  return tabs.filter(
    ({ requiresFeature }) => !requiresFeature || isFeatureOn(features, requiresFeature),
  )
}

/** Where a setting stands, in words: "Chat › Web tabs". */
export function settingPlace({ pane: paneId, tab: tabId }: Setting): string {
  const pane = getPane(paneId)
  const tab = pane.tabs?.find(({ id }) => id === tabId)
  return tab ? `${pane.label} › ${tab.label}` : pane.label
}

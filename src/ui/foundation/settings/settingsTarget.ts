import { FEATURES, type FeatureSwitches, isFeatureOn } from '../../../shared/settings/features.ts'
import type { PaneId, SettingId } from './panes.ts'
import { featureSetting } from './rows/features.ts'
import { getSetting } from './settingsIndex.ts'

/** A place in Settings. Each is an object of its own: the same one again shows its row again. */
export interface SettingsTarget {
  pane: PaneId
  /** The row to bring into view. */
  section?: SettingId
  /** A line under that row. */
  note?: string
  /** The AI instruction that its editor shows. */
  aiInstruction?: string
}

/** Where a setting that the person chose is to be found; while its feature is off, at that switch. */
export function targetFor(id: SettingId, features: FeatureSwitches): SettingsTarget {
  const { pane, requiresFeature: feature } = getSetting(id)
  if (!feature || isFeatureOn(features, feature)) return { pane, section: id }
  return {
    pane: 'features',
    section: featureSetting(feature),
    note: `Turn on ${FEATURES[feature].label} to use this.`,
  }
}

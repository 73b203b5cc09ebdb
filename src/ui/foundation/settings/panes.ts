/**
 * What there is in Settings. Pane list, search and rows all read these tables: what isn't in them
 * shows nowhere, and no text stands twice.
 *
 * A pane joins with a line here, its rows in a file of `rows/`, and its component in `PANES` of
 * `settings/panes/panes.ts`. A row of it is a `SettingRow` with the row's id.
 */
import type { FeatureId } from '../../../shared/settings/features.ts'
import { FEATURE_ROWS } from './rows/features.ts'
import { GENERAL_ROWS } from './rows/general.ts'
import type { SettingDef } from './rows/settingDef.ts'

export const SETTINGS_GROUPS = [
  { id: 'everyday', label: 'Everyday' },
  { id: 'connections', label: 'Connections' },
  { id: 'data', label: 'Your data' },
] as const

interface PaneDef {
  id: string
  label: string
  group: (typeof SETTINGS_GROUPS)[number]['id']
  /** Stands under the pane's heading. */
  intro: string
  tabs?: readonly SettingsTab[]
  rows: readonly SettingDef[]
}

export interface SettingsTab {
  id: string
  label: string
  /** It is there only while this feature is on. */
  requiresFeature?: FeatureId
}

const PANES = [
  {
    id: 'general',
    label: 'General',
    group: 'everyday',
    intro: 'How Brindlewick looks and works day to day.',
    rows: GENERAL_ROWS,
  },
  {
    id: 'features',
    label: 'Features',
    group: 'everyday',
    intro:
      "Show or hide features to keep things simple. Hiding one doesn't delete anything, and nothing here changes what your prompts produce.",
    rows: FEATURE_ROWS,
  },
] as const satisfies readonly PaneDef[]

export type PaneId = (typeof PANES)[number]['id']
export type SettingId = (typeof PANES)[number]['rows'][number]['id']

export interface SettingsPane extends PaneDef {
  id: PaneId
  rows: readonly (SettingDef & { id: SettingId })[]
}

export const SETTINGS_PANES: readonly SettingsPane[] = PANES

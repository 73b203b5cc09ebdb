import type { FeatureId } from '../../../../shared/settings/features.ts'

/** The texts of one setting, which its row shows and the search looks through. */
export interface SettingDef {
  id: string
  label: string
  description: string
  /** A longer explanation, in a tip beside the label. */
  help?: string
  /** Other words that people look for it with. */
  synonyms: readonly string[]
  /** The tab of its pane that it stands on. */
  tab?: string
  /** It is there only while this feature is on. */
  requiresFeature?: FeatureId
  /** It stands in the part of its pane that is closed at first. */
  advanced?: true
}

import { FEATURE_PRESETS, type FeatureId, presetFor } from '../../../../shared/settings/features.ts'
import { Segments } from '../../../foundation/controls/Segments.tsx'
import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'
import { SettingsCard } from '../../../foundation/settings/SettingsCard.tsx'
import { noteVariablesSwitch } from '../../../foundation/settings/showVariables.ts'
import { useSettingChange } from '../../../foundation/settings/useSettingChange.ts'
import { guardFeatures } from '../../../foundation/state/lateQuestions.ts'
import { useSettings } from '../../../foundation/state/useSettings.tsx'
import { FeatureRow } from './FeatureRow.tsx'

const FEATURE_GROUPS: readonly { label: string; features: readonly FeatureId[] }[] = [
  { label: 'Home & organizing', features: ['home', 'favoritesRatings', 'tags'] },
  {
    label: 'Writing & editing',
    features: ['variables', 'comments', 'versionHistory', 'expectedOutput', 'markdownEditor'],
  },
  { label: 'AI & chat', features: ['aiAssist', 'chat'] },
]

const PRESET_OPTIONS = [
  { value: 'simple', label: 'Simple' },
  { value: 'everything', label: 'Everything' },
] as const

export function FeaturesPane() {
  return (
    <>
      <SettingsCard>
        <PresetRow />
      </SettingsCard>
      {FEATURE_GROUPS.map(({ label, features }) => (
        <SettingsCard key={label} label={label}>
          {features.map((id) => (
            <FeatureRow key={id} feature={id} />
          ))}
        </SettingsCard>
      ))}
    </>
  )
}

function PresetRow() {
  const preset = presetFor(useSettings().settings.features)
  const change = useSettingChange()
  // Only says that the switches are as in none of the others.
  const custom = { value: 'custom', label: 'Custom' } as const
  return (
    <SettingRow
      id="feature-preset"
      control={
        <Segments
          label="Preset"
          segments={preset === 'custom' ? [...PRESET_OPTIONS, custom] : PRESET_OPTIONS}
          value={preset}
          onChange={(preset) => {
            if (preset === 'custom') return
            const features = FEATURE_PRESETS[preset]
            guardFeatures(features, () => {
              // Neither says anything about variables alone.
              noteVariablesSwitch(true)
              change({ features })
            })
          }}
        />
      }
    />
  )
}

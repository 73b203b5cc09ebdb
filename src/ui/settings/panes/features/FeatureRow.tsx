import type { ReactNode } from 'react'
import {
  FEATURE_IDS,
  FEATURE_PARENTS,
  type FeatureId,
} from '../../../../shared/settings/features.ts'
import { featureSetting } from '../../../foundation/settings/rows/features.ts'
import { SettingOptions } from '../../../foundation/settings/SettingOptions.tsx'
import { SettingSwitch, SwitchRow } from '../../../foundation/settings/SwitchRow.tsx'
import { useSettingChange } from '../../../foundation/settings/useSettingChange.ts'
import { useSettings } from '../../../foundation/state/useSettings.tsx'
import { HomeGridRow } from './HomeGridRow.tsx'

/** A feature's own options. */
const OPTIONS: Partial<Record<FeatureId, ReactNode>> = {
  home: (
    <>
      <HomeGridRow />
      <SettingSwitch id="home-exclude-packs" setting="homeExcludePacks" />
    </>
  ),
  comments: <SettingSwitch id="comments-expanded" setting="commentsDefaultExpanded" />,
}

/** Switches a feature. What belongs to it shows below while it is on. */
export function FeatureRow({ feature }: { feature: FeatureId }) {
  const { features } = useSettings().settings
  const change = useSettingChange()
  const children = FEATURE_IDS.filter((id) => FEATURE_PARENTS[id] === feature)
  const options = OPTIONS[feature]
  return (
    <SwitchRow
      id={featureSetting(feature)}
      checked={features[feature]}
      onChange={(isOn) =>
        change(({ features }) => ({ features: { ...features, [feature]: isOn } }))
      }
    >
      {features[feature] && (options || children.length > 0) && (
        <SettingOptions>
          {children.map((id) => (
            <FeatureRow key={id} feature={id} />
          ))}
          {options}
        </SettingOptions>
      )}
    </SwitchRow>
  )
}

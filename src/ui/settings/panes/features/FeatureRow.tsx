/*
 * Draws the switch for one feature and, while it is on, the options that belong to it. OPTIONS
 * maps a feature to those rows; chat's entry contains another FeatureRow, so web tabs can be
 * switched only where chat is on. A change passes through guardFeatures before it is saved.
 */
import type { ReactNode } from 'react'
import type { FeatureId } from '../../../../shared/settings/features.ts'
import { useAiAssist } from '../../../assist/useAiAssist.tsx'
import { featureSetting } from '../../../foundation/settings/rows/features.ts'
import { SettingSwitch, SwitchRow } from '../../../foundation/settings/SwitchRow.tsx'
import { noteVariablesSwitch } from '../../../foundation/settings/showVariables.ts'
import { useSettingChange } from '../../../foundation/settings/useSettingChange.ts'
import { guardFeatures } from '../../../foundation/state/lateQuestions.ts'
import { useNavigation } from '../../../foundation/state/useNavigation.tsx'
import { useSettings } from '../../../foundation/state/useSettings.tsx'
import { HomeGridRow } from './HomeGridRow.tsx'

/** What belongs to a feature. */
const OPTIONS: Partial<Record<FeatureId, ReactNode>> = {
  home: (
    <SettingOptions>
      <HomeGridRow />
      <SettingSwitch id="home-exclude-packs" setting="homeExcludePacks" />
    </SettingOptions>
  ),
  comments: (
    <SettingOptions>
      <SettingSwitch id="comments-expanded" setting="commentsDefaultExpanded" />
    </SettingOptions>
  ),
  aiAssist: <AiSetupLink />,
  chat: (
    <SettingOptions>
      <FeatureRow feature="webTabs" />
    </SettingOptions>
  ),
}

/** Switches a feature. Its options show below while it is on. */
export function FeatureRow({ feature }: { feature: FeatureId }) {
  // Decides what the switch shows, so it moves only when the settings do.
  const { features } = useSettings().settings
  const change = useSettingChange()
  return (
    <SwitchRow
      id={featureSetting(feature)}
      checked={features[feature]}
      onChange={(isOn) => {
        // Variables need this extra call, made before the guard and so before the setting is
        // changed.
        if (feature === 'variables') noteVariablesSwitch(isOn)
        // Gets the features as they would be after the switch, and the change itself as a
        // callback, so nothing is saved until the guard calls it.
        guardFeatures({ ...features, [feature]: isOn }, () => {
          // Builds on the features passed in at that moment, not those of the render, because time
          // may pass before the guard goes on and another feature may have changed meanwhile.
          change(({ features }) => ({ features: { ...features, [feature]: isOn } }))
        })
      }}
    >
      {features[feature] && OPTIONS[feature]}
    </SwitchRow>
  )
}

/** The way on, as long as there is no model that could assist. */
function AiSetupLink() {
  const { openSettings } = useNavigation()
  // Only a definite false shows the link. While the status is still unknown the value is
  // undefined, and nothing is shown, so the link doesn't flash up for someone who has a model.
  if (useAiAssist()?.anyConfigured !== false) return null
  return (
    <button
      type="button"
      onClick={() => openSettings({ pane: 'ai', section: 'ai-local-model' })}
      className="mt-1.5 rounded-chip font-medium text-accent hover:underline"
    >
      Set up AI assist
    </button>
  )
}

/** Rows that belong under the row above them. */
function SettingOptions({ children }: { children: ReactNode }) {
  // The spacing is applied to the direct children, so each row passed in gets it without a wrapper
  // of its own.
  return (
    <div className="mt-2.5 -mr-3 ml-0.5 border-l pl-1 *:rounded-row *:px-3 *:py-2">{children}</div>
  )
}

import { createContext, use } from 'react'
import { FEATURE_IDS } from '../../../shared/settings/features.ts'
import { useSettings } from '../state/useSettings.tsx'
import type { SettingId } from './panes.ts'
import { featureSetting } from './rows/features.ts'
import type { SettingsTarget } from './settingsTarget.ts'

/** The row that the person was last led to: an object of its own each time, also for the same row. */
export type SettingsFocus = SettingsTarget & { section: SettingId }

const Focus = createContext<SettingsFocus | null>(null)
export const SettingsFocusProvider = Focus.Provider

export function useSettingsFocus(): SettingsFocus | null {
  return use(Focus)
}

/** The line that stands under a row because the person was led there. */
export function useFocusNote(id: SettingId): string | undefined {
  const focus = useSettingsFocus()
  const { features } = useSettings().settings
  if (focus?.section !== id) return
  // The note at a feature's switch asks to turn it on.
  const isTurnedOn = FEATURE_IDS.some(
    (feature) => features[feature] && featureSetting(feature) === id,
  )
  return isTurnedOn ? undefined : focus.note
}

import { type SettingsChange, useSettings } from '../state/useSettings.tsx'

/**
 * Saves for a control that shows what is stored. When it fails nothing has changed, and the control
 * says so by itself: nobody is told.
 */
export function useSettingChange(): (change: SettingsChange) => Promise<void> {
  const { updateSettings } = useSettings()
  return (change) => updateSettings(change).catch(() => {})
}

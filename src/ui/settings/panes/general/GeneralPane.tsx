import { Moon, Sun, SunMoon } from 'lucide-react'
import { Segments } from '../../../foundation/controls/Segments.tsx'
import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'
import { SettingsCard } from '../../../foundation/settings/SettingsCard.tsx'
import { useSettingChange } from '../../../foundation/settings/useSettingChange.ts'
import { useSettings } from '../../../foundation/state/useSettings.tsx'

const THEME_OPTIONS = [
  { value: 'light', label: 'Light', icon: <Sun aria-hidden className="size-3.5" /> },
  { value: 'dark', label: 'Dark', icon: <Moon aria-hidden className="size-3.5" /> },
  { value: 'system', label: 'Follow system', icon: <SunMoon aria-hidden className="size-3.5" /> },
] as const

export function GeneralPane() {
  const { theme } = useSettings().settings
  const change = useSettingChange()
  return (
    <SettingsCard>
      <SettingRow
        id="theme"
        control={
          <Segments
            label="Theme"
            segments={THEME_OPTIONS}
            value={theme}
            onChange={(theme) => change({ theme })}
          />
        }
      />
    </SettingsCard>
  )
}

import { Moon, Sun, SunMoon } from 'lucide-react'
import { Segments } from '../../../foundation/controls/Segments.tsx'
import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'
import { SettingsCard } from '../../../foundation/settings/SettingsCard.tsx'
import { SettingSwitch } from '../../../foundation/settings/SwitchRow.tsx'
import { useSettingChange } from '../../../foundation/settings/useSettingChange.ts'
import { useSettings } from '../../../foundation/state/useSettings.tsx'
import { SupportDiagnostics } from '../../../support/SupportDiagnostics.tsx'
import { AboutRow } from './AboutRow.tsx'
import { ShortcutsDialog } from './shortcuts/ShortcutsDialog.tsx'
import { UpdateRows } from './UpdateRows.tsx'

const THEME_OPTIONS = [
  { value: 'light', label: 'Light', icon: <Sun aria-hidden className="size-3.5" /> },
  { value: 'dark', label: 'Dark', icon: <Moon aria-hidden className="size-3.5" /> },
  { value: 'system', label: 'Follow system', icon: <SunMoon aria-hidden className="size-3.5" /> },
] as const

export function GeneralPane() {
  return (
    <>
      <SettingsCard>
        <ThemeRow />
        <SettingSwitch id="spellcheck" setting="spellcheckEnabled" />
        <SettingRow id="keyboard-shortcuts" control={<ShortcutsDialog />} />
      </SettingsCard>
      <SettingsCard label="Updates">
        <UpdateRows />
      </SettingsCard>
      <SettingsCard label="About & help">
        <AboutRow />
        {window.brindleWick?.diagnostics && (
          <SettingRow id="support">
            <div className="mt-2.5">
              <SupportDiagnostics showSummary={false} />
            </div>
          </SettingRow>
        )}
      </SettingsCard>
    </>
  )
}

function ThemeRow() {
  const { theme } = useSettings().settings
  const change = useSettingChange()
  return (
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
  )
}

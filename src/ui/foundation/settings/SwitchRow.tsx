import type { ReactNode } from 'react'
import type { AppSettingsPatch } from '../../../shared/schemas/settings.ts'
import { Switch } from '../controls/Switch.tsx'
import { useSettings } from '../state/useSettings.tsx'
import type { SettingId } from './panes.ts'
import { descriptionId, SettingRow } from './SettingRow.tsx'
import { useSettingChange } from './useSettingChange.ts'

interface SwitchRowProps {
  id: SettingId
  checked: boolean
  disabled?: boolean
  onChange: (checked: boolean) => void
  children?: ReactNode
}

export function SwitchRow({ id, checked, disabled, onChange, children }: SwitchRowProps) {
  const switchId = `setting-${id}`
  return (
    <SettingRow
      id={id}
      htmlFor={switchId}
      control={
        <Switch
          id={switchId}
          aria-describedby={descriptionId(id)}
          checked={checked}
          disabled={disabled}
          onCheckedChange={onChange}
        />
      }
    >
      {children}
    </SettingRow>
  )
}

/** The settings that are either on or off. */
type SwitchedSetting = {
  [Key in keyof AppSettingsPatch]-?: boolean extends AppSettingsPatch[Key] ? Key : never
}[keyof AppSettingsPatch]

/** A row that switches one member of the settings. */
export function SettingSwitch({ id, setting }: { id: SettingId; setting: SwitchedSetting }) {
  const { settings } = useSettings()
  const change = useSettingChange()
  return (
    <SwitchRow
      id={id}
      checked={settings[setting]}
      onChange={(checked) => change({ [setting]: checked })}
    />
  )
}

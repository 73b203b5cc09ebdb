import { SettingsCard } from '../../../foundation/settings/SettingsCard.tsx'
import { SettingSwitch } from '../../../foundation/settings/SwitchRow.tsx'
import { ProtectionRow } from './ProtectionRow.tsx'

export function PrivacyPane() {
  return (
    <SettingsCard>
      <SettingSwitch id="remember-values" setting="rememberRuntimeValues" />
      <ProtectionRow />
    </SettingsCard>
  )
}

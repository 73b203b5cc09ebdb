import { SettingsCard } from '../../../foundation/settings/SettingsCard.tsx'
import { SettingSwitch } from '../../../foundation/settings/SwitchRow.tsx'
import { AppLockRow } from './AppLockRow.tsx'
import { ProtectionRow } from './ProtectionRow.tsx'

export function PrivacyPane() {
  return (
    <SettingsCard>
      <AppLockRow />
      <SettingSwitch id="remember-values" setting="rememberRuntimeValues" />
      <ProtectionRow />
    </SettingsCard>
  )
}

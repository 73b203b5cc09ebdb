import { apiClient } from '../../../foundation/api/apiClient.ts'
import { SettingsCard } from '../../../foundation/settings/SettingsCard.tsx'
import { useLibraries } from '../../../foundation/state/useLibraries.tsx'
import { ProfileField } from './ProfileField.tsx'

export function LibrariesPane() {
  return (
    <SettingsCard label="Profile">
      <ProfileRows />
    </SettingsCard>
  )
}

function ProfileRows() {
  const { profile } = useLibraries()
  if (!profile) return <p className="px-4 py-3 text-text-3">Loading…</p>
  const { deviceId, displayName, isDefault, deviceName, deviceNameIsDefault } = profile
  return [
    <ProfileField
      key={`name ${deviceId}`}
      id="profile-name"
      value={isDefault ? '' : displayName}
      unsetNote={`Until you set it, teammates see “${displayName}”.`}
      onSave={apiClient.profile.update}
    />,
    <ProfileField
      key={`device ${deviceId}`}
      id="profile-device"
      value={deviceNameIsDefault ? '' : deviceName}
      unsetNote={`Until you set it, this computer shows as “${deviceName}”.`}
      onSave={apiClient.profile.updateDeviceName}
    />,
  ]
}

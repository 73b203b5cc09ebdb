import { KeyRound, Plus, User, UserPlus, Users } from 'lucide-react'
import { useEffect } from 'react'
import type { LibraryOverviewEntry } from '../../../../shared/schemas/libraries.ts'
import { apiClient } from '../../../foundation/api/apiClient.ts'
import { Button } from '../../../foundation/controls/Button.tsx'
import { keepFocusInScreen } from '../../../foundation/controls/keepFocus.ts'
import { LibrarySyncIndicator } from '../../../foundation/controls/LibrarySyncIndicator.tsx'
import { GuideLink } from '../../../foundation/guides/GuideLink.tsx'
import { AdvancedSettings } from '../../../foundation/settings/AdvancedSettings.tsx'
import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'
import { SettingsCard } from '../../../foundation/settings/SettingsCard.tsx'
import { useLibraries } from '../../../foundation/state/useLibraries.tsx'
import { useLibraryDialogs } from '../../../foundation/state/useLibraryDialogs.tsx'
import { useSettings } from '../../../foundation/state/useSettings.tsx'
import { libraryDetail } from './libraryDetail.ts'
import { ProfileField } from './ProfileField.tsx'

export function LibrariesPane() {
  const { entries, identity } = useLibraries()
  const { open } = useLibraryDialogs()
  return (
    <>
      <SettingsCard label="Profile">
        <ProfileRows />
      </SettingsCard>
      <SettingsCard>
        <SettingRow id="libraries" control={<GuideLink slug="security-overview" />}>
          <ul className="mt-2.5 divide-y rounded-card border empty:hidden">
            {entries.map((entry) => (
              <LibraryRow key={entry.library.id} entry={entry} />
            ))}
          </ul>
          <div className="mt-2.5 flex flex-wrap gap-2">
            <Button variant="outline" size="sm" onClick={() => open({ kind: 'create' })}>
              <Plus aria-hidden />
              Create a team library
            </Button>
            <Button variant="outline" size="sm" onClick={() => open({ kind: 'join' })}>
              <UserPlus aria-hidden />
              Join a team library
            </Button>
          </div>
        </SettingRow>
        <KitRow />
      </SettingsCard>
      {identity?.exists && (
        <AdvancedSettings>
          <SettingRow
            id="kit-stolen"
            control={
              <Button
                variant="outline"
                size="sm"
                onClick={() => open({ kind: 'kit', mode: 'stolen' })}
              >
                My kit was stolen
              </Button>
            }
          />
        </AdvancedSettings>
      )}
    </>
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

function LibraryRow({ entry }: { entry: LibraryOverviewEntry }) {
  const { library, sync } = entry
  const { open } = useLibraryDialogs()
  const isTeam = library.kind === 'team'
  const Icon = isTeam ? Users : User
  const isUnshared = !isTeam && !(library.location && sync)
  const { text, code } = libraryDetail(entry)
  // The dialog that takes it off this computer gives the focus back to it before it goes.
  useEffect(() => keepFocusInScreen, [])
  return (
    <li className="flex flex-wrap items-center gap-x-2 gap-y-2 px-3 py-2.5">
      <Icon aria-hidden className="mr-1 text-text-3" />
      <div className="min-w-0 flex-1 basis-34">
        <p className="flex items-center gap-1.5 font-medium">
          <span className="min-w-0 wrap-anywhere">{library.name}</span>
          {isTeam && <LibrarySyncIndicator entry={entry} />}
        </p>
        <p className="text-caption text-text-3">
          {text}
          {code && <span className="font-strong text-text-2 select-all"> {code}</span>}
        </p>
      </div>
      {isUnshared && (
        <>
          <Button variant="ghost" size="row" onClick={() => open({ kind: 'personal-add' })}>
            Join from another computer
          </Button>
          <Button variant="outline" size="row" onClick={() => open({ kind: 'personal-sync' })}>
            Use on my other computers
          </Button>
        </>
      )}
      {!isUnshared && (
        <Button
          variant="outline"
          size="row"
          aria-label={`Manage ${library.name}`}
          onClick={() => open({ kind: 'manage', libraryId: library.id })}
        >
          Manage
        </Button>
      )}
    </li>
  )
}

function KitRow() {
  const { identity } = useLibraries()
  const { appLockEnabled } = useSettings().settings
  const { open } = useLibraryDialogs()

  function state(): string {
    if (identity?.needsKitConfirmation) return 'You haven’t confirmed you saved it yet.'
    return appLockEnabled
      ? 'Saved. You’ll only need it if you forget your App Lock password or lose every computer you use Brindlewick on.'
      : 'Saved. You’ll only need it if you lose every computer you use Brindlewick on.'
  }
  return (
    <SettingRow id="recovery-kit" control={<GuideLink slug="recovery-kit" />}>
      {identity?.exists ? (
        <>
          <p className="mt-2 flex gap-1.5 text-text-2">
            <KeyRound aria-hidden className="mt-0.5 text-text-3" />
            {state()}
          </p>
          <Button
            variant="outline"
            size="sm"
            className="mt-2.5"
            onClick={() => open({ kind: 'kit', mode: 'copy' })}
          >
            Make another kit
          </Button>
        </>
      ) : (
        <p className="mt-2 text-text-2">
          Setting up a new computer after losing your others?{' '}
          <button
            type="button"
            onClick={() => open({ kind: 'restore' })}
            className="cursor-pointer rounded-chip font-medium text-accent hover:underline"
          >
            Restore with recovery kit
          </button>
        </p>
      )}
    </SettingRow>
  )
}

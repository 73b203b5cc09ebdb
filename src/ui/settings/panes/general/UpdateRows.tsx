import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'
import { SwitchRow } from '../../../foundation/settings/SwitchRow.tsx'
import { guardClosing } from '../../../foundation/state/lateQuestions.ts'
import { useSettings } from '../../../foundation/state/useSettings.tsx'
import { UpdateActionButton } from '../../../updates/UpdateActionButton.tsx'
import { updateStatusText } from '../../../updates/updateStatusText.ts'
import { useUpdateState } from '../../../updates/useUpdateState.ts'

export function UpdateRows() {
  const updates = useUpdateState()
  const { settings, updateSettings } = useSettings()

  async function setAutoInstall(autoInstallUpdates: boolean) {
    try {
      await updateSettings({ autoInstallUpdates })
    } catch {
      return // the switch goes on showing what is stored
    }
    // It looks again under the new rule, and begins to download.
    if (autoInstallUpdates && updates.state.status === 'available') await updates.check()
  }

  return (
    <>
      <SettingRow id="updates" control={<UpdateActionButton {...updates} guard={guardClosing} />}>
        <p role="status" className="mt-1.5">
          {updateStatusText(updates.state)}
        </p>
      </SettingRow>
      <SwitchRow
        id="auto-install-updates"
        checked={settings.autoInstallUpdates}
        // The row above says that this copy doesn't update itself.
        disabled={updates.state.status === 'off'}
        onChange={setAutoInstall}
      />
    </>
  )
}

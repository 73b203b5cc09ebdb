import { AdvancedSettings } from '../../../foundation/settings/AdvancedSettings.tsx'
import { SettingsCard } from '../../../foundation/settings/SettingsCard.tsx'
import { BlockPacksRow } from '../../../packs/BlockPacksRow.tsx'
import { BackupsRow } from './automatic/BackupsRow.tsx'
import { ExportRow } from './ExportRow.tsx'
import { ImportRow } from './ImportRow.tsx'

export function BackupDataPane() {
  return (
    <>
      <SettingsCard>
        <BackupsRow />
      </SettingsCard>
      <SettingsCard label="Move or copy your work">
        <ExportRow />
        <ImportRow id="import" mode="merge" buttonLabel="Import…" />
      </SettingsCard>
      <SettingsCard>
        <BlockPacksRow />
      </SettingsCard>
      <AdvancedSettings>
        <ImportRow id="import-replace" mode="replace" buttonLabel="Replace everything…" />
      </AdvancedSettings>
    </>
  )
}

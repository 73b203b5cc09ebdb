import { useState } from 'react'
import { AdvancedSettings } from '../../../foundation/settings/AdvancedSettings.tsx'
import { SettingsCard } from '../../../foundation/settings/SettingsCard.tsx'
import { BlockPacksRow } from '../../../packs/BlockPacksRow.tsx'
import { BackupsRow } from './automatic/BackupsRow.tsx'
import { ExportRow } from './ExportRow.tsx'
import { type ImportMode, ImportRow } from './ImportRow.tsx'

export function BackupDataPane() {
  const [importing, setImporting] = useState<ImportMode | null>(null)
  const imports = { importing, onImporting: setImporting }
  return (
    <>
      <SettingsCard>
        <BackupsRow />
      </SettingsCard>
      <SettingsCard label="Move or copy your work">
        <ExportRow />
        <ImportRow id="import" mode="merge" buttonLabel="Import…" {...imports} />
      </SettingsCard>
      <SettingsCard>
        <BlockPacksRow />
      </SettingsCard>
      <AdvancedSettings>
        <ImportRow
          id="import-replace"
          mode="replace"
          buttonLabel="Replace everything…"
          {...imports}
        />
      </AdvancedSettings>
    </>
  )
}

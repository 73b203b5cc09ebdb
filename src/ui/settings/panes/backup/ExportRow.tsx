import { useState } from 'react'
import { apiClient } from '../../../foundation/api/apiClient.ts'
import { Button } from '../../../foundation/controls/Button.tsx'
import { type RowMessage, RowStatus } from '../../../foundation/settings/RowStatus.tsx'
import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'
import { failureReason } from './failureReason.ts'

/** Saves the personal library as one file. */
export function ExportRow() {
  const [isExporting, setExporting] = useState(false)
  const [message, setMessage] = useState<RowMessage | null>(null)

  async function exportAll() {
    setExporting(true)
    setMessage(null)
    try {
      const today = new Date().toISOString().slice(0, 10)
      const file = await apiClient.workspace.export(`brindlewick-bundle-${today}.json`)
      if (file) setMessage({ kind: 'ok', text: `Saved ${file.fileName}.` })
    } catch (error) {
      const text = `Export failed: ${failureReason(error)}. Try again, or restart the app if this persists.`
      setMessage({ kind: 'error', text })
    } finally {
      setExporting(false)
    }
  }

  return (
    <SettingRow
      id="export"
      control={
        <Button variant="outline" size="sm" busy={isExporting} onClick={exportAll}>
          Export
        </Button>
      }
    >
      <RowStatus message={message} />
    </SettingRow>
  )
}

import { apiClient } from '../../../foundation/api/apiClient.ts'
import { Button } from '../../../foundation/controls/Button.tsx'
import { RowStatus } from '../../../foundation/settings/RowStatus.tsx'
import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'
import { useRowRequest } from '../../../foundation/settings/useRowRequest.ts'
import { failureReason } from './failureReason.ts'

/** Saves the personal library as one file. */
export function ExportRow() {
  const { run, running, message } = useRowRequest(
    (error) =>
      `Export failed: ${failureReason(error)}. Try again, or restart the app if this persists.`,
  )
  const exportAll = () =>
    run(async () => {
      const today = new Date().toISOString().slice(0, 10)
      const file = await apiClient.workspace.export(`brindlewick-bundle-${today}.json`)
      return file ? `Saved ${file.fileName}.` : undefined
    })

  return (
    <SettingRow
      id="export"
      control={
        <Button variant="outline" size="sm" busy={running} onClick={exportAll}>
          Export
        </Button>
      }
    >
      <RowStatus message={message} />
    </SettingRow>
  )
}

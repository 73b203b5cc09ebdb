import { useState } from 'react'
import { summarizeBundleImport } from '../../../bundles/bundleTexts.ts'
import { ImportQuestions } from '../../../bundles/ImportQuestions.tsx'
import {
  type InspectedBundle,
  inspectWorkspaceFile,
  WorkspaceImportError,
} from '../../../bundles/inspectWorkspaceFile.ts'
import { apiClient } from '../../../foundation/api/apiClient.ts'
import { FileButton } from '../../../foundation/controls/FileButton.tsx'
import { RowStatus } from '../../../foundation/settings/RowStatus.tsx'
import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'
import { useShowVariables } from '../../../foundation/settings/showVariables.ts'
import { useRowRequest } from '../../../foundation/settings/useRowRequest.ts'
import { useAppData } from '../../../foundation/state/useAppData.tsx'
import { tellLibraryReplaced } from '../../../foundation/state/windowEvents.ts'
import { failureReason } from './failureReason.ts'

export type ImportMode = 'merge' | 'replace'
/** A chosen file that the person is asked about. */
type PendingBundle = InspectedBundle & { file: File }

interface ImportRowProps {
  id: 'import' | 'import-replace'
  mode: ImportMode
  buttonLabel: string
  /** One import at a time. */
  importing: ImportMode | null
  onImporting: (mode: ImportMode | null) => void
}

/** Brings a library back from its file, beside what is there or in its place. */
export function ImportRow({ id, mode, buttonLabel, importing, onImporting }: ImportRowProps) {
  const { reloadAll } = useAppData()
  const { show } = useShowVariables()
  const request = useRowRequest()
  const [pending, setPending] = useState<PendingBundle | null>(null)

  async function run(...work: Parameters<typeof request.run>) {
    onImporting(mode)
    await request.run(...work)
    onImporting(null)
  }

  const choose = (file: File) =>
    run(
      async () => {
        setPending({ file, ...(await inspectWorkspaceFile(file)) })
        return undefined
      },
      (error) =>
        error instanceof WorkspaceImportError
          ? error.message
          : 'Import failed — check the file and try again.',
    )

  const importFile = (file: File) =>
    run(
      async () => {
        const summary = await apiClient.workspace.import(file, mode)
        await reloadAll().catch(() => {}) // the data is there, and the lists catch up
        if (mode === 'replace') tellLibraryReplaced()
        const shown = await show(summary.variables)
        return `${summarizeBundleImport(summary)} ${shown}`.trim()
      },
      (error) => `Import failed: ${failureReason(error)}. Your current data is unchanged.`,
    )

  return (
    <SettingRow
      id={id}
      control={
        <FileButton
          accept=".json,application/json"
          variant="outline"
          size="sm"
          busy={importing === mode}
          disabled={importing !== null && importing !== mode}
          onChoose={choose}
        >
          {buttonLabel}
        </FileButton>
      }
    >
      <RowStatus message={request.message} />
      <ImportQuestions
        mode={mode}
        bundle={pending}
        onCancel={() => setPending(null)}
        onConfirm={() => {
          setPending(null)
          if (pending) importFile(pending.file)
        }}
      />
    </SettingRow>
  )
}

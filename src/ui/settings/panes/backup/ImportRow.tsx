import { useState } from 'react'
import { describeCounts, summarizeBundleImport } from '../../../bundles/bundleTexts.ts'
import {
  type InspectedBundle,
  inspectWorkspaceFile,
  WorkspaceImportError,
} from '../../../bundles/inspectWorkspaceFile.ts'
import { apiClient } from '../../../foundation/api/apiClient.ts'
import { FileButton } from '../../../foundation/controls/FileButton.tsx'
import { QuestionDialog } from '../../../foundation/controls/QuestionDialog.tsx'
import { RowStatus } from '../../../foundation/settings/RowStatus.tsx'
import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'
import { useShowVariables } from '../../../foundation/settings/showVariables.ts'
import { useRowRequest } from '../../../foundation/settings/useRowRequest.ts'
import { useAppData } from '../../../foundation/state/useAppData.tsx'
import { tellLibraryReplaced } from '../../../foundation/state/windowEvents.ts'
import { useLastShown } from '../../../foundation/useLastShown.ts'
import { failureReason } from './failureReason.ts'
import { WhatElseGoes } from './WhatElseGoes.tsx'

export type ImportMode = 'merge' | 'replace'
/** A chosen file that the person is asked about. */
type PendingBundle = InspectedBundle & { file: File }

const QUESTIONS = {
  merge: {
    title: 'Import from a file',
    note: "Keeps everything already in your workspace and adds the file's items alongside them. Variables with a name you're already using are skipped rather than overwritten.",
    confirmLabel: 'Import',
  },
  replace: {
    title: 'Replace everything from a file',
    note: 'Wipes your current workspace (folders, blocks, prompts, variables, comments, expected outputs, attachments) and loads the file exactly as it was exported. Use this when restoring from an exported file.',
    confirmLabel: 'Replace everything',
  },
}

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
  const [isAskedAgain, setAskedAgain] = useState(false)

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

  function answer() {
    if (mode === 'replace' && !isAskedAgain) return setAskedAgain(true)
    close()
    if (pending) importFile(pending.file)
  }
  function close() {
    setPending(null)
    setAskedAgain(false)
  }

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
      <ImportQuestion
        mode={mode}
        bundle={isAskedAgain ? null : pending}
        onCancel={close}
        onConfirm={answer}
      />
      <ReplaceWarning open={isAskedAgain} onCancel={close} onConfirm={answer} />
    </SettingRow>
  )
}

interface QuestionProps {
  onCancel: () => void
  onConfirm: () => void
}

function ImportQuestion({
  mode,
  bundle,
  ...answers
}: QuestionProps & { mode: ImportMode; bundle: PendingBundle | null }) {
  const { shown } = useLastShown(bundle)
  const { title, note, confirmLabel } = QUESTIONS[mode]
  return (
    <QuestionDialog
      open={bundle !== null}
      title={title}
      confirmLabel={confirmLabel}
      harmful={mode === 'replace'}
      {...answers}
    >
      {shown && (
        <p>
          Exported {new Date(shown.exportedAt).toLocaleString()}. Contains{' '}
          {describeCounts(shown.counts)}.
        </p>
      )}
      <p className="mt-2">{note}</p>
    </QuestionDialog>
  )
}

function ReplaceWarning({ open, ...answers }: QuestionProps & { open: boolean }) {
  return (
    <QuestionDialog
      open={open}
      title="REPLACE ALL WORKSPACE DATA?"
      confirmLabel="Replace everything"
      {...answers}
    >
      <p>
        This wipes your current folders, blocks, prompts, variables, comments, expected outputs, and
        attachments, then loads the file in their place. This cannot be undone (export first if you
        might want to come back).
      </p>
      <p className="mt-2">
        <WhatElseGoes />
      </p>
      <p className="mt-2">Continue?</p>
    </QuestionDialog>
  )
}

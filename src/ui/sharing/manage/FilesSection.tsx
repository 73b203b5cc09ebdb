import { useState } from 'react'
import { AppError } from '../../../shared/errors.ts'
import type { ImportSummary } from '../../../shared/schemas/bundles.ts'
import { fileNamePart } from '../../../shared/text/fileNames.ts'
import { withWhatIsMissing } from '../../bundles/bundleTexts.ts'
import { inspectWorkspaceFile, WorkspaceImportError } from '../../bundles/inspectWorkspaceFile.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { FileButton } from '../../foundation/controls/FileButton.tsx'
import { useQuestion } from '../../foundation/controls/useQuestion.tsx'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { Section } from './Section.tsx'
import type { ManagedLibrary } from './useManagedLibrary.ts'

/** A team library as one file, and back. */
export function FilesSection({ managed }: { managed: ManagedLibrary }) {
  const { library, isBusy, act } = managed
  const { id, name } = library
  const { ask, questionDialog } = useQuestion()
  const { reloadAll } = useAppData()
  const [file, setFile] = useState<File | null>(null)

  async function exportIt() {
    const today = new Date().toISOString().slice(0, 10)
    const fileName = `brindlewick-${fileNamePart(name)}-${today}.json`
    await apiClient.workspace.export(fileName, id)
  }
  async function inspect(chosen: File) {
    try {
      await inspectWorkspaceFile(chosen)
    } catch (error) {
      if (error instanceof WorkspaceImportError) throw error
      throw new AppError(400, 'That file isn’t a Brindlewick bundle.')
    }
    setFile(chosen)
  }
  async function importIt(mode: ImportSummary['mode']) {
    if (!file) return
    if (mode === 'replace') {
      const isSure = await ask({
        title: `Replace everything in ${name} with this bundle?`,
        text: `Everyone in ${name} gets the same change.`,
        confirmLabel: 'Replace everything',
      })
      if (!isSure) return
    }
    await act(
      async () => {
        const summary = await apiClient.workspace.import(file, mode, id)
        setFile(null)
        reloadAll().catch(() => {})
        return summary
      },
      (summary) => withWhatIsMissing('Imported.', summary),
    )
  }

  return (
    <Section title="Import and export">
      <p className="text-text-2">
        Only owners can export {name} or import a bundle into it. A bundle holds blocks and prompts,
        never members or keys.
      </p>
      <div className="flex flex-wrap gap-2">
        <Button variant="outline" size="sm" disabled={isBusy} onClick={() => act(exportIt)}>
          Export {name}
        </Button>
        <FileButton
          variant="outline"
          size="sm"
          accept="application/json,.json"
          disabled={isBusy}
          onChoose={(chosen) => act(() => inspect(chosen))}
        >
          Import a bundle into {name}
        </FileButton>
      </div>
      {file && (
        <div className="rounded-card bg-press px-3 py-2.5">
          <p>
            Import {file.name} into {name}. Everyone in {name} gets what you import.
          </p>
          <div className="mt-2 flex flex-wrap gap-2">
            <Button size="row" disabled={isBusy} onClick={() => importIt('merge')}>
              Add to what’s there
            </Button>
            <Button
              variant="outline"
              size="row"
              disabled={isBusy}
              onClick={() => importIt('replace')}
            >
              Replace everything
            </Button>
            <Button variant="ghost" size="row" onClick={() => setFile(null)}>
              Cancel
            </Button>
          </div>
        </div>
      )}
      {questionDialog}
    </Section>
  )
}

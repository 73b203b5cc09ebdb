import { useState } from 'react'
import { AppError } from '../../../shared/errors.ts'
import type { ImportSummary } from '../../../shared/schemas/bundles.ts'
import { fileNamePart } from '../../../shared/text/fileNames.ts'
import { withWhatIsMissing } from '../../bundles/bundleTexts.ts'
import { ImportQuestions } from '../../bundles/ImportQuestions.tsx'
import {
  type InspectedBundle,
  inspectWorkspaceFile,
  WorkspaceImportError,
} from '../../bundles/inspectWorkspaceFile.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { FileButton } from '../../foundation/controls/FileButton.tsx'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { Section } from './Section.tsx'
import type { ManagedLibrary } from './useManagedLibrary.ts'

/** A team library as one file, and back. */
export function FilesSection({ managed }: { managed: ManagedLibrary }) {
  const { library, isBusy, act } = managed
  const { id, name } = library
  const { reloadAll } = useAppData()
  const [chosen, setChosen] = useState<(InspectedBundle & { file: File }) | null>(null)
  const [isAsked, setAsked] = useState(false)

  async function exportIt() {
    const today = new Date().toISOString().slice(0, 10)
    const fileName = `brindlewick-${fileNamePart(name)}-${today}.json`
    await apiClient.workspace.export(fileName, id)
  }
  async function inspect(file: File) {
    try {
      setChosen({ file, ...(await inspectWorkspaceFile(file)) })
    } catch (error) {
      if (error instanceof WorkspaceImportError) throw error
      throw new AppError(400, 'That file isn’t a Brindlewick bundle.')
    }
  }
  async function importIt(mode: ImportSummary['mode']) {
    if (!chosen) return
    setAsked(false)
    await act(
      async () => {
        const summary = await apiClient.workspace.import(chosen.file, mode, id)
        setChosen(null)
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
        never members or keys. Comments, expected outputs and variables go along.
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
          onChoose={(file) => act(() => inspect(file))}
        >
          Import a bundle into {name}
        </FileButton>
      </div>
      {chosen && (
        <div className="rounded-card bg-press px-3 py-2.5">
          <p>
            Import {chosen.file.name} into {name}. Everyone in {name} gets what you import.
          </p>
          <div className="mt-2 flex flex-wrap gap-2">
            <Button size="row" disabled={isBusy} onClick={() => importIt('merge')}>
              Add to what’s there
            </Button>
            <Button variant="outline" size="row" disabled={isBusy} onClick={() => setAsked(true)}>
              Replace everything
            </Button>
            <Button variant="ghost" size="row" onClick={() => setChosen(null)}>
              Cancel
            </Button>
          </div>
        </div>
      )}
      <ImportQuestions
        mode="replace"
        bundle={isAsked ? chosen : null}
        team={name}
        onCancel={() => setAsked(false)}
        onConfirm={() => importIt('replace')}
      />
    </Section>
  )
}

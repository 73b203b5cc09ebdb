import { type ChangeEvent, type ReactNode, useRef, useState } from 'react'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { problemSentence } from '../../foundation/api/problemSentence.ts'
import { openPlace } from '../../foundation/state/appFilters.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'
import { readSkillZip } from './readSkillZip.ts'
import { type ImportReport, SkillImportReport } from './SkillImportReport.tsx'

interface SkillImport {
  /** Lets the person choose a file. */
  start: () => void
  busy: boolean
  /** For the host to place among its views. */
  element: ReactNode
}

/** Adds a Skill to the library that was packed as a zip file elsewhere. */
export function useSkillImport(onImported: (skillId: string) => Promise<unknown>): SkillImport {
  const { folders } = useAppData()
  const { libraryId } = openPlace(useAppFilters(), folders)
  const chooser = useRef<HTMLInputElement>(null)
  const [busy, setBusy] = useState(false)
  const [report, setReport] = useState<ImportReport | null>(null)

  async function importFile(file: File) {
    setBusy(true)
    try {
      const { skillMd, files, notImported } = await readSkillZip(
        new Uint8Array(await file.arrayBuffer()),
      )
      const { id, name, fixes, warnings } = await apiClient.skills.save(
        { skillMd, files },
        libraryId,
      )
      await onImported(id)
      if (fixes.length + warnings.length + notImported.length > 0) {
        setReport({ name, fixes, notImported, warnings })
      }
    } catch (error) {
      const otherwise = 'Something went wrong while importing the Skill.'
      setReport({ problem: problemSentence(error, otherwise) })
    } finally {
      setBusy(false)
    }
  }
  function takeFile({ target }: ChangeEvent<HTMLInputElement>) {
    const [file] = target.files ?? []
    target.value = '' // the same file can be chosen again
    if (file) importFile(file)
  }

  return {
    start: () => busy || chooser.current?.click(),
    busy,
    element: (
      <>
        <input
          ref={chooser}
          type="file"
          accept=".zip,.skill,application/zip"
          hidden
          onChange={takeFile}
        />
        <SkillImportReport report={report} onClose={() => setReport(null)} />
      </>
    ),
  }
}

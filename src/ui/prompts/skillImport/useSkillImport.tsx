import { type ChangeEvent, type ReactNode, useRef, useState } from 'react'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { openPlace } from '../../foundation/state/appFilters.ts'
import { useAppData } from '../../foundation/state/useAppData.tsx'
import { useAppFilters } from '../../foundation/state/useAppFilters.tsx'
import { useRequest } from '../../foundation/useRequest.ts'
import { readSkillZip } from './readSkillZip.ts'
import { type ImportNotes, SkillImportReport } from './SkillImportReport.tsx'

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
  const { libraryId, folderId } = openPlace(useAppFilters(), folders)
  const chooser = useRef<HTMLInputElement>(null)
  const { run, running, problem, setProblem } = useRequest(
    'Something went wrong while importing the Skill.',
  )
  const [notes, setNotes] = useState<ImportNotes | null>(null)

  async function importFile(file: File) {
    const { skillMd, files, notImported } = await readSkillZip(
      new Uint8Array(await file.arrayBuffer()),
    )
    const { id, name, fixes, warnings } = await apiClient.skills.save(
      { skillMd, files, folderId },
      libraryId,
    )
    await onImported(id)
    if (fixes.length + warnings.length + notImported.length > 0) {
      setNotes({ name, fixes, notImported, warnings })
    }
  }
  function takeFile({ target }: ChangeEvent<HTMLInputElement>) {
    const [file] = target.files ?? []
    target.value = '' // the same file can be chosen again
    if (file) void run(() => importFile(file))
  }

  return {
    start: () => running || chooser.current?.click(),
    busy: running,
    element: (
      <>
        <input
          ref={chooser}
          type="file"
          accept=".zip,.skill,application/zip"
          hidden
          onChange={takeFile}
        />
        <SkillImportReport
          report={problem ? { problem } : notes}
          onClose={() => {
            setProblem('')
            setNotes(null)
          }}
        />
      </>
    ),
  }
}

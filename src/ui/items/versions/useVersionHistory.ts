import { useState } from 'react'
import { useLibraryRefreshed } from '../../foundation/state/windowEvents.ts'
import { useAnswer } from '../../foundation/useAnswer.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import type { AnyVersion } from './VersionCard.tsx'

interface VersionsApi<Version> {
  versions: (id: string) => Promise<readonly Version[]>
  get: (id: string) => Promise<unknown>
}

/** The versions of an item, the newest first, each of which can become the current one again. */
export function useVersionHistory<Version extends AnyVersion>(
  itemId: string,
  api: VersionsApi<Version>,
  /** Gives what is to be told about it; the lists may still show the old state. */
  restoreVersion: (version: Version) => Promise<string>,
) {
  const { answer, problem, reload } = useAnswer(
    () => readVersions(itemId, api),
    [itemId],
    'Could not load version history.',
  )
  useLibraryRefreshed(reload)
  const restoring = useRequest('Restore failed — try again.')
  const [lastRestored, setLastRestored] = useState<Version | null>(null)
  const [notice, setNotice] = useState('')

  function restore(version: Version) {
    if (restoring.running) return
    setLastRestored(version)
    setNotice('')
    restoring.run(async () => {
      setNotice(await restoreVersion(version))
      reload()
    })
  }
  return {
    versions: answer,
    problem: problem || restoring.problem,
    notice,
    restore,
    /** The version that is being restored. */
    restoring: restoring.running ? lastRestored : null,
  }
}

/** For an item that is gone the list is empty: then it fails, with what happened to the item. */
export async function readVersions<Version>(
  id: string,
  api: VersionsApi<Version>,
): Promise<readonly Version[]> {
  const versions = await api.versions(id)
  if (versions.length === 0) await api.get(id)
  return versions
}

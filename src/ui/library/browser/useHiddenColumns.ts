import { useState } from 'react'
import { useLibraries } from '../../foundation/state/useLibraries.tsx'
import { useSettings } from '../../foundation/state/useSettings.tsx'
import { type ColumnKey, forcedHiddenColumns, forcedHiddenLibraryColumn } from './columns.ts'

/** The columns that the person hides in every list, and those that there is no use for now. */
export function useHiddenColumns() {
  const { settings, updateSettings } = useSettings()
  const { hasTeamLibraries } = useLibraries()
  const [chosen, setChosen] = useState<ReadonlySet<string>>(() => new Set(settings.hiddenColumns))
  const forced = forcedHiddenColumns(settings.features).union(
    forcedHiddenLibraryColumn(hasTeamLibraries),
  )

  function toggleColumn(key: ColumnKey) {
    const hides = !chosen.has(key)
    const withKey = (hidden: Iterable<string>) => {
      const changed = new Set(hidden)
      if (hides) changed.add(key)
      else changed.delete(key)
      return changed
    }
    setChosen(withKey)
    // The list keeps the choice even when it can't be saved.
    updateSettings(({ hiddenColumns }) => ({
      hiddenColumns: [...withKey(hiddenColumns)],
    })).catch(() => {})
  }

  return { hiddenColumns: chosen.union(forced), forcedHiddenColumns: forced, toggleColumn }
}

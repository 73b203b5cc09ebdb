import { useState } from 'react'
import { readStoredText, writeStored } from '../../foundation/storedChoices.ts'
import { toggleKey } from '../../library/entries/selection.ts'

const STORAGE_KEY = 'sidebar-toggled-rows'

/**
 * Which rows of the folder tree are open. Folders start closed and all above them open; this
 * computer remembers the keys of those rows where the person changed that.
 */
export function useOpenRows() {
  const [toggled, setToggled] = useState<ReadonlySet<string>>(
    () => new Set(readStoredText(STORAGE_KEY)?.split('\n')),
  )
  return {
    isRowOpen: (key: string, startsOpen: boolean) => toggled.has(key) !== startsOpen,
    toggleRow(key: string) {
      const next = toggleKey(toggled, key)
      setToggled(next)
      writeStored(STORAGE_KEY, [...next].join('\n'))
    },
  }
}

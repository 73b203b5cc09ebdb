import { createContext, type RefObject, useLayoutEffect, useRef } from 'react'
import { useRequired } from '../../foundation/state/useRequired.ts'
import type { MenuAction, RowAction } from '../contracts.ts'
import type { ArtifactEntry } from '../entries/entries.ts'

/** What the person can do with the entries of a list. */
interface EntryActs {
  contextMenuActions: (entry: ArtifactEntry) => MenuAction[]
  rowActions: readonly RowAction[]
  onToggleSelect: (entry: ArtifactEntry) => void
  onRowClick: (entry: ArtifactEntry, byKeyboard: boolean) => void
  onRowDoubleClick: (entry: ArtifactEntry) => void
  onLocationClick: (folderId: string | null) => void
}

/**
 * Screens make these functions anew at each drawing. Event handlers take the latest ones from
 * here, so that a row needs no drawing until something that it shows has changed.
 */
export const LatestActs = createContext<RefObject<EntryActs> | null>(null)

export function useLatestActs(): RefObject<EntryActs> {
  return useRequired(LatestActs, 'useLatestActs', 'ArtifactBrowser')
}

export function useLatest<Value>(value: Value): RefObject<Value> {
  const latest = useRef(value)
  useLayoutEffect(() => {
    latest.current = value
  })
  return latest
}

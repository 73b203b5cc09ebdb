/*
 * Shows where an entry lies, as a button that hands its folder to the list's onLocationClick, or
 * as plain text if the list is there already.
 */
import { cn } from '../../foundation/controls/cn.ts'
import { useRowTabIndex } from '../../foundation/controls/rowControls.ts'
import { useFolders } from '../../foundation/state/useAppData.tsx'
import type { ArtifactEntry } from '../entries/entries.ts'
import { entryLocationLabel } from '../entries/entryLabels.ts'
import { useLatestActs } from './latestActs.ts'

interface LocationLinkProps {
  entry: ArtifactEntry
  /** The list shows that folder already. */
  isHere: boolean
  className?: string
}

/** Leads to the folder that an entry lies in. */
export function LocationLink({ entry, isHere, className }: LocationLinkProps) {
  const folders = useFolders()
  const acts = useLatestActs()
  // Hooks stand above the isHere return, so that they run in both cases.
  const tabIndex = useRowTabIndex()
  // The label is what the row shows; the path below is the same location in its other form, for
  // the title.
  const label = entryLocationLabel(entry, folders, true)
  const path = entryLocationLabel(entry, folders)
  if (isHere)
    return (
      <span dir="auto" title={path} className={cn('max-w-full truncate', className)}>
        {label}
      </span>
    )
  // The act is read from the ref on the click, so a row that wasn't drawn again still calls the
  // latest one.
  return (
    <button
      dir="auto"
      type="button"
      title={path}
      tabIndex={tabIndex}
      onClick={() => acts.current.onLocationClick(entry.folderId)}
      className={cn('max-w-full truncate rounded-chip hover:text-text hover:underline', className)}
    >
      {label}
    </button>
  )
}

import { cn } from '../../foundation/controls/cn.ts'
import { useAppData } from '../../foundation/useAppData.tsx'
import type { ArtifactEntry } from '../entries.ts'
import { entryLocationLabel } from '../entryLabels.ts'
import { useLatestActs } from './latestActs.ts'

/** Leads to the folder that an entry lies in. */
export function LocationLink({ entry, className }: { entry: ArtifactEntry; className?: string }) {
  const { folders } = useAppData()
  const acts = useLatestActs()
  return (
    <button
      type="button"
      onClick={() => acts.current.onLocationClick(entry.folderId)}
      className={cn('max-w-full truncate rounded-chip hover:text-text hover:underline', className)}
    >
      {entryLocationLabel(entry, folders, true)}
    </button>
  )
}

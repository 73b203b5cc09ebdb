import { CircleAlert, CircleCheck, CloudOff, HardDrive } from 'lucide-react'
import type { LibraryOverviewEntry } from '../../../shared/schemas/libraries.ts'
import { cn } from './cn.ts'
import { Spinner } from './Spinner.tsx'
import { isLeftOut, syncStateLabel } from './syncStateLabel.ts'
import { Hint } from './Tooltip.tsx'

interface LibrarySyncIndicatorProps {
  entry: LibraryOverviewEntry
  className?: string
}

export function LibrarySyncIndicator({ entry, className }: LibrarySyncIndicatorProps) {
  const label = syncStateLabel(entry)
  return (
    <Hint text={label}>
      <span
        role="img"
        aria-label={label}
        data-sync-state={entry.sync?.state ?? 'local'}
        className={cn('inline-flex text-text-3 [&_.lucide]:size-3.5', className)}
      >
        <SyncIcon {...entry} />
      </span>
    </Hint>
  )
}

function SyncIcon(entry: LibraryOverviewEntry) {
  const { library, sync } = entry
  if (!library.location || !sync) return <HardDrive aria-hidden />
  if (sync.waitingForApproval || sync.state === 'syncing') return <Spinner />
  if (sync.state === 'offline') return <CloudOff aria-hidden className="text-ember" />
  if (sync.state === 'attention') return <CircleAlert aria-hidden className="text-danger" />
  return isLeftOut(entry) ? <CloudOff aria-hidden /> : <CircleCheck aria-hidden />
}

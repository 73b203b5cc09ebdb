import { RotateCcw } from 'lucide-react'
import { type ReactNode, useEffect, useRef } from 'react'
import type { BlockVersion, PromptVersion } from '../../../shared/items.ts'
import { Badge } from '../../foundation/controls/Badge.tsx'
import { Button } from '../../foundation/controls/Button.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import { timeLabel } from '../../foundation/dates.ts'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { VersionAuthor } from '../AuthorNames.tsx'
import { TagLabel } from '../TagLabel.tsx'
import { AiAssistVersionTag } from './AiAssistVersionTag.tsx'

export type AnyVersion = BlockVersion | PromptVersion

interface VersionCardProps {
  version: AnyVersion
  /** What it was, besides its name. */
  label: string
  libraryId: string
  isCurrent: boolean
  isRestoring: boolean
  canRestore: boolean
  onRestore: () => void
  /** Its text. */
  children: ReactNode
}

export function VersionCard({
  version,
  label,
  libraryId,
  isCurrent,
  isRestoring,
  canRestore,
  onRestore,
  children,
}: VersionCardProps) {
  const hasTags = useFeature('tags') && version.tags.length > 0
  const card = useRef<HTMLElement>(null)
  // After a restore, the current version stands far above the one that was chosen.
  useEffect(() => {
    if (isCurrent && canRestore) card.current?.scrollIntoView({ block: 'nearest' })
  }, [isCurrent, canRestore])
  return (
    <article
      ref={card}
      className={cn(
        'scroll-mt-44 rounded-card border p-3.5',
        isCurrent && 'border-accent/50 bg-tint',
      )}
    >
      <div className="flex items-start gap-3">
        <div className="min-w-0 flex-1">
          <p className="flex flex-wrap items-center gap-x-2 font-medium">
            {timeLabel(version.createdAt)}
            {isCurrent && <Badge variant="outline">Current</Badge>}
            {version.aiAssist && <AiAssistVersionTag marker={version.aiAssist} />}
          </p>
          <p dir="auto" className="truncate text-caption text-text-2">
            {version.name} · {label}
          </p>
          <VersionAuthor libraryId={libraryId} version={version} />
        </div>
        {!isCurrent && !version.unreadable && (
          <Button variant="outline" size="row" disabled={!canRestore} onClick={onRestore}>
            <RotateCcw aria-hidden />
            {isRestoring ? 'Restoring…' : 'Restore'}
          </Button>
        )}
      </div>
      {version.unreadable ? (
        <p className="mt-2 text-small text-text-3">This version is damaged and can’t be read.</p>
      ) : (
        <div className="mt-2 text-small">{children}</div>
      )}
      {hasTags && (
        <p className="mt-2 flex flex-wrap gap-x-3 text-caption text-text-2">
          {version.tags.map((tag) => (
            <span key={tag} className="flex min-w-0 items-center gap-1">
              <TagLabel tag={tag} />
            </span>
          ))}
        </p>
      )}
    </article>
  )
}

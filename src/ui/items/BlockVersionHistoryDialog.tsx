/*
 * Shows the saved versions of a block in a dialog and lets an older one be made current again. The
 * versions are loaded for the block's id, and each gets a card. A restore goes through the normal
 * update of the block, then loads the versions anew and refreshes the app's list of blocks. While
 * one restore runs, the buttons of all cards are disabled, so two can't overlap.
 */
import { History, RotateCcw } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { Block, BlockVersion } from '../../shared/items.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { Badge } from '../foundation/controls/Badge.tsx'
import { Button } from '../foundation/controls/Button.tsx'
import { cn } from '../foundation/controls/cn.ts'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../foundation/controls/Dialog.tsx'
import { Message } from '../foundation/controls/Message.tsx'
import { timeLabel } from '../foundation/dates.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { useAnswer } from '../foundation/useAnswer.ts'
import { useLastShown } from '../foundation/useLastShown.ts'
import { useRequest } from '../foundation/useRequest.ts'
import { MarkdownBeginning } from '../markdown/MarkdownBeginning.tsx'
import { VersionAuthor } from './AuthorNames.tsx'
import { TagLabel } from './TagLabel.tsx'

interface BlockVersionHistoryDialogProps {
  /** Null while the dialog is closed. */
  block: Block | null
  onClose: () => void
}

export function BlockVersionHistoryDialog({ block, onClose }: BlockVersionHistoryDialogProps) {
  // `shown` can still hold the block after `block` has become null, so the dialog keeps its
  // content while it closes; whether it is open depends on `block` alone. Before a first block has
  // been chosen, nothing is drawn.
  const { shown } = useLastShown(block)
  if (!shown) return null
  return (
    <Dialog open={block !== null} onOpenChange={onClose}>
      <DialogContent className="max-h-[80dvh] max-w-2xl">
        <DialogHeader>
          <DialogTitle>
            <History aria-hidden className="mr-2 inline-block align-[-0.15em] text-text-2" />
            Version history — {shown.name}
          </DialogTitle>
          <DialogDescription>
            A new version is captured every time this block's name, type, content, tags, or Include
            Name/Include Type toggles are saved. Restoring a version saves it as the current content
            (and captures a new version too).
          </DialogDescription>
        </DialogHeader>
        <BlockVersions block={shown} />
      </DialogContent>
    </Dialog>
  )
}

/**
 * Relies on the versions arriving newest first, as the one at index 0 is marked as current. If the
 * block itself is unreadable, none is: each readable version then offers Restore, the newest
 * included.
 */
function BlockVersions({ block }: { block: Block }) {
  const { reloadBlocks } = useAppData()
  const {
    answer: versions,
    problem: loadProblem,
    reload,
  } = useAnswer(
    () => apiClient.blocks.versions(block.id),
    [block.id],
    'Could not load version history.',
  )
  // One request state serves the whole list, and `restoredId` tells which card it belongs to. The
  // id isn't cleared afterwards, since it only counts while `running` is true; the empty start
  // value is for the time before the first restore.
  const { run, running, problem: restoreProblem } = useRequest('Restore failed — try again.')
  const [restoredId, setRestoredId] = useState('')

  function restore({ id, blockId, name, type, content, tags }: BlockVersion) {
    setRestoredId(id)
    run(async () => {
      // Has to succeed before anything is loaded anew: if it throws, the two steps below are
      // skipped and the failure is reported as a failed restore.
      await apiClient.blocks.update(blockId, { name, type, content, tags })
      reload()
      // A failure here is swallowed because it would otherwise be reported as a failed restore,
      // although the update has already been stored.
      await reloadBlocks().catch(() => {}) // it is restored all the same
    })
  }

  // A problem takes the place of the whole list, a failed load before a failed restore. It is
  // checked ahead of the missing answer, so that a load that failed without one isn't shown as
  // still going on.
  const problem = loadProblem || restoreProblem
  if (problem) return <Message kind="problem">{problem}</Message>
  if (!versions) return <p className="text-text-3">Loading…</p>
  if (versions.length === 0) return <p className="text-text-3">No versions captured yet.</p>
  return (
    <div className="flex flex-col gap-2.5">
      {versions.length === 1 && !block.unreadable && (
        <p className="text-text-3">
          Only one version so far — this is it, captured when the block was created or last saved.
          Further saves will add more to restore from.
        </p>
      )}
      {versions.map((version, index) => (
        <VersionCard
          key={version.id}
          version={version}
          libraryId={block.libraryId}
          isCurrent={index === 0 && !block.unreadable}
          isRestoring={running && version.id === restoredId}
          canRestore={!running}
          onRestore={() => restore(version)}
        />
      ))}
    </div>
  )
}

/**
 * `canRestore` is the same for all cards and turns false while any restore runs; `isRestoring` is
 * true just for the card whose version was chosen and changes its button's text.
 */
interface VersionCardProps {
  version: BlockVersion
  libraryId: string
  isCurrent: boolean
  isRestoring: boolean
  canRestore: boolean
  onRestore: () => void
}

function VersionCard({
  version,
  libraryId,
  isCurrent,
  isRestoring,
  canRestore,
  onRestore,
}: VersionCardProps) {
  // The hook stands first in the condition, so it is called on each render, whatever tags the
  // version has.
  const hasTags = useFeature('tags') && version.tags.length > 0
  const card = useRef<HTMLElement>(null)
  // After a restore, the new current version stands far above the one that was chosen.
  useEffect(() => {
    // Cards are keyed by version id, so a restored version arrives as a new card and this runs
    // when it mounts; the card that was current until then only loses its mark and doesn't scroll.
    // With `nearest`, nothing moves if the card is already in view, as when the dialog opens at
    // its top.
    if (isCurrent) card.current?.scrollIntoView({ block: 'nearest' })
  }, [isCurrent])
  // The current version gets no button, as restoring it would change nothing, and a damaged one
  // has no content to write back; its card shows a notice in place of the text.
  return (
    <article
      ref={card}
      className={cn('rounded-card border p-3.5', isCurrent && 'border-accent/50 bg-tint')}
    >
      <div className="flex items-start gap-3">
        <div className="min-w-0 flex-1">
          <p className="flex items-center gap-2 font-medium">
            {timeLabel(version.createdAt)}
            {isCurrent && <Badge variant="outline">Current</Badge>}
          </p>
          <p className="truncate text-caption text-text-2">
            {version.name} · {version.type}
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
        <MarkdownBeginning item={version} className="mt-2 line-clamp-3 text-small" />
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

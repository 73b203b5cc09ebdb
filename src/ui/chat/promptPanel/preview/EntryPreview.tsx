import { ChevronDown, Download, SquareArrowOutUpRight } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { ListedPrompt } from '../../../../shared/items.ts'
import { downloadMarkdown } from '../../../editors/markdownFile.ts'
import { Badge } from '../../../foundation/controls/Badge.tsx'
import { Button } from '../../../foundation/controls/Button.tsx'
import { CopyLabel } from '../../../foundation/controls/CopyLabel.tsx'
import { IconButton } from '../../../foundation/controls/IconButton.tsx'
import { Message } from '../../../foundation/controls/Message.tsx'
import { Hint } from '../../../foundation/controls/Tooltip.tsx'
import { useOpener } from '../../../foundation/state/droppedText.ts'
import { useAppData } from '../../../foundation/state/useAppData.tsx'
import { useLibraries } from '../../../foundation/state/useLibraries.tsx'
import { useFeature } from '../../../foundation/state/useSettings.tsx'
import { useAnswer } from '../../../foundation/useAnswer.ts'
import { useLastShown } from '../../../foundation/useLastShown.ts'
import { BlockPicker } from '../../../items/prompts/BlockPicker.tsx'
import { MissingBlockWarning } from '../../../items/prompts/MissingBlockWarning.tsx'
import { PromptSetStepsList } from '../../../items/prompts/PromptSetStepsList.tsx'
import { useBlockChoice } from '../../../items/prompts/useBlockChoice.ts'
import { usePromptBlocks } from '../../../items/prompts/usePromptBlocks.ts'
import { typedNames } from '../../../items/runtime/runtimeFields.ts'
import { type TypedValues, valuesKey } from '../../../items/runtime/valuesOwner.ts'
import { type FinishedEntry, readFinished } from '../../../items/text/finishedEntry.ts'
import { previewMarkdown } from '../../../items/text/previewMarkdown.ts'
import { UnresolvedVariablesNotice } from '../../../items/text/UnresolvedVariablesNotice.tsx'
import type { ArtifactEntry } from '../../../library/entries/entries.ts'
import { useMarkEntry } from '../../../library/entries/useMarkEntry.ts'
import { FavoriteHeart } from '../../../library/FavoriteHeart.tsx'
import { PromptKindBadge } from '../../../library/ItemBadges.tsx'
import { StarRating } from '../../../library/StarRating.tsx'
import { MarkdownDocumentView } from '../../../markdown/MarkdownDocumentView.tsx'
import { PreviewCard } from '../../../markdown/PreviewCard.tsx'
import { type RunAction, type RunRequest, useEntryRun } from './useEntryRun.ts'
import { ValuesPanel } from './ValuesPanel.tsx'

interface EntryPreviewProps {
  entry: ArtifactEntry
  action: RunAction | null
  onOpen: (entry: ArtifactEntry) => void
  /** Another one is shown. */
  hidden: boolean
  /** It is to be shown again. */
  onWanted: () => void
  /** Changes the keys of the entries for which values are being filled in. */
  onAsk: (change: (keys: readonly string[]) => readonly string[]) => void
}

/** Shows the chosen entry as it reads in use; with a click it is run or copied. */
export function EntryPreview({
  entry,
  action,
  onOpen,
  hidden,
  onWanted,
  onAsk,
}: EntryPreviewProps) {
  const { finished, problem } = useFinishedEntry(entry)
  const run = useEntryRun(entry, action)
  const hasVariables = useFeature('variables')
  const { pending, refused } = run
  useOpener<TypedValues<RunRequest>>(
    valuesKey(entry.kind, entry.id),
    ({ isRun = false, read, fields }) => {
      onWanted()
      void run.start(isRun, read, typedNames(fields))
    },
  )
  const { round } = useLastShown(pending?.how ?? null)
  const preview = useRef<HTMLDivElement>(null)
  const isAsking = pending !== null
  // The boxes may stand far below the buttons for the next run. Nothing around the pane is scrolled: in a
  // narrow window, that brings the chat into sight.
  useEffect(() => {
    if (!isAsking) return
    onAsk((keys) => [...keys, entry.key])
    return () => {
      onAsk((keys) => keys.filter((key) => key !== entry.key))
      preview.current?.parentElement?.scrollTo(0, 0)
    }
  }, [isAsking, entry.key, onAsk])
  const isDocument = finished?.format === 'markdown' || finished?.skill !== undefined
  const copyLabel = finished?.skill ? 'Copy SKILL.md' : 'Copy'

  function content() {
    if (pending) {
      return (
        <ValuesPanel key={round} entry={entry} run={run} pending={pending} onWanted={onWanted} />
      )
    }
    if (!finished) return !problem && <p className="text-text-3">Resolving…</p>
    return (
      <>
        <div className="flex flex-wrap gap-2">
          {action && (
            <Hint text={action.hint}>
              <Button size="sm" busy={run.busy} onClick={() => run.start(true)}>
                {action.label}
              </Button>
            </Hint>
          )}
          <Button
            variant={action ? 'outline' : 'default'}
            size="sm"
            onClick={() => run.start(false)}
          >
            <CopyLabel copied={run.copied}>{copyLabel}</CopyLabel>
          </Button>
          {finished.format === 'markdown' && (
            <Button
              variant="outline"
              size="sm"
              onClick={() => downloadMarkdown(finished.text, entry.name)}
            >
              <Download aria-hidden />
              Download .md
            </Button>
          )}
        </div>
        <MissingBlockWarning removed={finished.removed} unavailable={finished.unavailable} />
        {hasVariables && (
          <UnresolvedVariablesNotice names={finished.unresolved} libraryId={entry.data.libraryId} />
        )}
        {finished.steps && finished.steps.length > 0 && (
          <>
            <h3 className="text-caption font-medium text-text-3">Steps</h3>
            <PromptSetStepsList steps={finished.steps} />
          </>
        )}
        {isDocument ? (
          <DocumentBox text={finished.text} />
        ) : (
          <TextCard entry={entry} finished={finished} run={run} />
        )}
      </>
    )
  }

  return (
    <div ref={preview} hidden={hidden} className="flex flex-col gap-3 py-4">
      <EntryHeading entry={entry} onOpen={onOpen} />
      {(run.problem || problem) && <Message kind="problem">{run.problem || problem}</Message>}
      {refused.length > 0 && (
        <Message kind="problem">
          <strong className="font-semibold">This Skill can't be copied yet</strong>
          <ul className="list-disc pl-4">
            {refused.map((text) => (
              <li key={text}>{text}</li>
            ))}
          </ul>
        </Message>
      )}
      {content()}
    </div>
  )
}

/** Read again whenever anything changes that the text may be made of; the last one stays meanwhile. */
function useFinishedEntry(entry: ArtifactEntry) {
  const { blocks, archivedBlocks, variables, prompts } = useAppData()
  const steps = entry.kind === 'prompt' && entry.data.format === 'set' ? prompts : null
  const { answer = null, problem } = useAnswer(
    () => readFinished(entry),
    [entry.data, blocks, archivedBlocks, variables, steps],
    "Couldn't build the preview.",
  )
  const { shown } = useLastShown(answer)
  return { finished: problem ? null : shown, problem }
}

interface EntryHeadingProps {
  entry: ArtifactEntry
  onOpen: (entry: ArtifactEntry) => void
}

function EntryHeading({ entry, onOpen }: EntryHeadingProps) {
  const { libraries } = useLibraries()
  const hasMarks = useFeature('favoritesRatings')
  const { toggleFavorite, setRating } = useMarkEntry()
  const library = libraries.find(({ id }) => id === entry.data.libraryId)
  return (
    <div className="flex flex-col gap-1.5">
      <div className="flex items-center gap-2">
        <h2
          dir="auto"
          title={entry.name}
          className="min-w-0 flex-1 truncate text-title font-semibold"
        >
          {entry.name}
        </h2>
        <IconButton label="Open in Brindlewick" size="icon-row" onClick={() => onOpen(entry)}>
          <SquareArrowOutUpRight aria-hidden />
        </IconButton>
      </div>
      <div className="flex flex-wrap items-center gap-2 text-text-3">
        {entry.kind === 'prompt' ? (
          <PromptKindBadge prompt={entry.data} />
        ) : (
          <Badge variant="secondary">{entry.type}</Badge>
        )}
        {libraries.length > 1 && library && (
          <span dir="auto" className="min-w-0 truncate">
            {library.name}
            {library.role === 'reader' && ' · Read-only'}
          </span>
        )}
        {hasMarks && (
          <span className="ml-auto flex items-center gap-1.5">
            <FavoriteHeart favorite={entry.favorite} onToggle={() => toggleFavorite(entry)} />
            <StarRating value={entry.rating} onChange={(rating) => setRating(entry, rating)} />
          </span>
        )}
      </div>
    </div>
  )
}

function DocumentBox({ text }: { text: string }) {
  if (text.trim() === '') return <p className="text-text-3">This document is empty.</p>
  return <MarkdownDocumentView text={text} className="rounded-card border bg-chrome p-3.5" />
}

interface TextCardProps {
  entry: ArtifactEntry
  finished: FinishedEntry
  run: ReturnType<typeof useEntryRun>
}

function TextCard({ entry, finished, run }: TextCardProps) {
  const card = {
    text: previewMarkdown(finished),
    copied: run.copied,
    onCopy: () => run.start(false),
  }
  return entry.kind === 'prompt' && entry.promptKind === 'dynamic' ? (
    <DynamicCard prompt={entry.data} run={run} {...card} />
  ) : (
    <PreviewCard {...card} />
  )
}

interface DynamicCardProps {
  prompt: ListedPrompt
  run: ReturnType<typeof useEntryRun>
  text: string
  copied: boolean
  onCopy: () => void
}

/** Also copies only some of the prompt's blocks. */
function DynamicCard({ prompt, run, ...card }: DynamicCardProps) {
  const [isOpen, setOpen] = useState(false)
  const choice = useBlockChoice(prompt, usePromptBlocks(prompt))
  const { maxCharCount } = prompt
  function copyChosen() {
    setOpen(false)
    run.start(false, async () => ({ ...(await choice.read()), maxCharCount }))
  }
  return (
    <PreviewCard
      {...card}
      overlayForcedVisible={isOpen}
      trailingOverlay={
        choice.blocks.length > 1 && (
          <BlockPicker choice={choice} open={isOpen} onOpenChange={setOpen} onCopy={copyChosen}>
            <IconButton label="Choose which blocks to copy" size="icon-row" className="size-5">
              <ChevronDown aria-hidden />
            </IconButton>
          </BlockPicker>
        )
      }
    />
  )
}

/*
 * Shows a prompt or prompt set as finished text, with a header, a preview card, its expected
 * outputs and a copy button. The resolved text and the choice of blocks both feed one copying
 * state, which the card, the footer button and the screen handle share. Blocks can be picked from
 * the card or from the footer, and one state value decides which picker is open. Smaller parts add
 * the average block rating and the link to the sets that use the prompt.
 */
import { useState } from 'react'
import type { ListedPrompt } from '../../shared/items.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useScreenHandle } from '../foundation/state/useScreen.ts'
import { ExpectedOutputSection } from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import { compositeRating } from '../items/prompts/compositeRating.ts'
import { useBlockChoice } from '../items/prompts/useBlockChoice.ts'
import type { FoundBlock } from '../items/prompts/useBlocksById.ts'
import { usePromptBlocks } from '../items/prompts/usePromptBlocks.ts'
import { kindIdOf } from '../library/entries/promptKinds.ts'
import { usedByLabel, usedBySetCountsFor } from '../library/entries/usedBy.ts'
import { StarRating } from '../library/StarRating.tsx'
import { PromptUsedByDialog } from '../library/usedBy/UsedByDialog.tsx'
import { PromptCopyButton } from './PromptCopyButton.tsx'
import { PromptHeader } from './PromptHeader.tsx'
import { PromptPreview } from './PromptPreview.tsx'
import { usePromptCopy } from './usePromptCopy.ts'
import { useResolvedPrompt } from './useResolvedPrompt.ts'

/**
 * DocumentBody takes these same props, so the detail pane can swap one body for another without
 * knowing which it renders.
 */
export interface PromptViewProps {
  prompt: ListedPrompt
  onEdit: () => void
  onClose: () => void
}

/** A prompt or a prompt set as it reads once it is copied. */
export function PromptBody({ prompt, onEdit, onClose }: PromptViewProps) {
  const reading = useResolvedPrompt(prompt)
  const blocks = usePromptBlocks(prompt)
  // A picker is offered only from two blocks upwards. With one block, pickerFor gives null and the
  // copy button has no second half.
  const choice = useBlockChoice(prompt, blocks)
  // Needs the results of the hooks above: the reading for the whole text and the choice for a
  // partial copy.
  const copying = usePromptCopy(prompt, reading, choice)
  // Names the place of the open picker. One value instead of two flags means the card and the
  // footer can't both be open.
  const [openPicker, setOpenPicker] = useState<'card' | 'footer' | null>(null)
  useScreenHandle({ cancelEdit: onClose, copyCurrent: copying.copyAll })

  /** Null: there is nothing to choose from. */
  const pickerFor = (place: NonNullable<typeof openPicker>) =>
    choice.blocks.length > 1
      ? {
          choice,
          open: openPicker === place,
          // Opening one place replaces the other; closing sets null.
          onOpenChange: (open: boolean) => setOpenPicker(open ? place : null),
          onCopy() {
            // The picker closes before the copy starts, so it isn't left open over
            // copying.runtimeDialog, which this pane renders below.
            setOpenPicker(null)
            copying.copyChosen()
          },
        }
      : null
  // Only a static prompt is labelled as edited in place; the other kinds read "Open in Build". The
  // same onEdit serves both, and the caller decides where it leads.
  const kind = kindIdOf(prompt)

  return (
    <div className="flex h-full flex-col">
      <PromptPreview
        header={
          <PromptHeader
            prompt={prompt}
            text={reading.resolved?.text}
            edit={
              kind === 'static'
                ? { label: 'Edit prompt', hint: 'Edit', onSelect: onEdit }
                : { label: 'Open in Build', hint: 'Open in Build', onSelect: onEdit }
            }
            onClose={onClose}
            marks={kind === 'dynamic' && <BlocksRating blocks={blocks} />}
            links={<UsedByLink prompt={prompt} />}
          />
        }
        prompt={prompt}
        reading={reading}
        copying={copying}
        picker={pickerFor('card')}
      />
      <ExpectedOutputSection entityType="prompt" item={prompt} />
      <PromptCopyButton
        disabled={!reading.resolved}
        copying={copying}
        picker={pickerFor('footer')}
      />
      {copying.runtimeDialog}
    </div>
  )
}

/** What the blocks of a dynamic prompt are rated on average. */
function BlocksRating({ blocks }: { blocks: readonly FoundBlock[] }) {
  // Can be missing, in which case no stars are set and the text is "(unrated)". Otherwise the
  // count is put against all blocks given, such as "(2 of 3 rated)".
  const rating = compositeRating(blocks.map(({ block }) => block))
  return (
    <span className="flex flex-wrap items-center gap-x-2 text-caption text-text-2">
      Blocks avg
      <StarRating readOnly value={rating?.average ?? null} />
      {rating ? `(${rating.count} of ${blocks.length} rated)` : '(unrated)'}
    </span>
  )
}

/** Leads to the prompt sets that run this prompt, if there are any. */
function UsedByLink({ prompt }: { prompt: ListedPrompt }) {
  const { prompts } = useAppData()
  const [showsSets, setShowsSets] = useState(false)
  // A prompt without an entry in the map counts as unused, so no link is drawn. The dialog stays
  // mounted and is opened by being given the prompt instead of null.
  const count = usedBySetCountsFor(prompts).get(prompt.id) ?? 0
  return (
    <>
      {count > 0 && (
        <button
          type="button"
          onClick={() => setShowsSets(true)}
          className="rounded-chip text-caption text-accent hover:underline"
        >
          {usedByLabel(count, 'prompt set')}
        </button>
      )}
      <PromptUsedByDialog item={showsSets ? prompt : null} onClose={() => setShowsSets(false)} />
    </>
  )
}

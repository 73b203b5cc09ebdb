/*
 * Shows the finished text of a prompt together with its steps, its size and notes on blocks and
 * variables that need attention. The reading decides which of three states appears: unreadable,
 * loading or the resolved text. Copying and the block picker come from the caller, so this view
 * shares them with the footer. A last note names the archived blocks that are still part of the
 * text.
 */
import { ChevronDown } from 'lucide-react'
import type { ReactNode } from 'react'
import type { ListedPrompt } from '../../shared/items.ts'
import type { PromptSetStepInfo } from '../../shared/schemas/prompts.ts'
import { IconButton } from '../foundation/controls/IconButton.tsx'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useFeature } from '../foundation/state/useSettings.tsx'
import { ItemView } from '../items/form/ItemView.tsx'
import { BlockPicker, type BlockPickerState } from '../items/prompts/BlockPicker.tsx'
import { MissingBlockWarning } from '../items/prompts/MissingBlockWarning.tsx'
import { PromptSetStepsList } from '../items/prompts/PromptSetStepsList.tsx'
import { previewMarkdown } from '../items/text/previewMarkdown.ts'
import { TextStats } from '../items/text/TextStats.tsx'
import { UnresolvedVariablesNotice } from '../items/text/UnresolvedVariablesNotice.tsx'
import { PreviewCard } from '../markdown/PreviewCard.tsx'
import { UnreadText } from './UnreadText.tsx'
import type { usePromptCopy } from './usePromptCopy.ts'
import type { useResolvedPrompt } from './useResolvedPrompt.ts'

interface PromptPreviewProps {
  header: ReactNode
  prompt: ListedPrompt
  /**
   * Its resolved value has three states: null when it couldn't be read, undefined while loading,
   * and otherwise the result.
   */
  reading: ReturnType<typeof useResolvedPrompt>
  copying: ReturnType<typeof usePromptCopy>
  /** Null: there are no blocks to choose from. */
  picker: BlockPickerState | null
}

/** The finished text of a prompt, with what there is to know about it. */
export function PromptPreview({ header, prompt, reading, copying, picker }: PromptPreviewProps) {
  // read is offered as the retry, but not when the prompt itself is unreadable.
  const { resolved, read } = reading
  const { openSearchTarget } = useNavigation()
  const hasVariables = useFeature('variables')

  // An archived step is opened by name among the archived items. One without a name falls back to
  // its id, like a step that isn't archived.
  const openStep = ({ promptId, name, status }: PromptSetStepInfo) =>
    openSearchTarget(
      status === 'archived' && name ? { kind: 'archived', name } : { kind: 'prompt', id: promptId },
    )
  function content() {
    // Has to come before the loading check: null is falsy too, so a failed read would otherwise
    // say "Loading…" and offer no retry.
    if (prompt.unreadable || resolved === null) {
      return <UnreadText what="prompt" onRetry={prompt.unreadable ? undefined : read} />
    }
    if (!resolved) {
      return <p className="rounded-card border bg-chrome p-3.5 text-text-3">Loading…</p>
    }
    // The statistics count this text, while the card shows what previewMarkdown makes of the whole
    // result.
    const { text, steps, unresolved, removed, unavailable } = resolved
    return (
      <>
        <MissingBlockWarning removed={removed} unavailable={unavailable} />
        {steps && steps.length > 0 && (
          <>
            <h3 className="text-caption font-medium text-text-3">Steps</h3>
            <PromptSetStepsList steps={steps} onOpen={openStep} />
          </>
        )}
        <PreviewCard
          text={previewMarkdown(resolved)}
          onCopy={copying.copyAll}
          copied={copying.copied}
          overlayForcedVisible={picker?.open}
          trailingOverlay={
            picker && (
              <BlockPicker {...picker}>
                <IconButton label="Choose which blocks to copy" size="icon-row" className="size-5">
                  <ChevronDown aria-hidden />
                </IconButton>
              </BlockPicker>
            )
          }
        />
        <TextStats text={text} limit={prompt.maxCharCount} />
        {hasVariables && (
          <UnresolvedVariablesNotice names={unresolved} libraryId={prompt.libraryId} />
        )}
        <ArchivedBlocksNote ids={resolved.archived ?? []} />
      </>
    )
  }
  // The header stays in place in all three states, so the pane can be closed while loading or
  // after a failure.
  return <ItemView header={header}>{content()}</ItemView>
}

function ArchivedBlocksNote({ ids }: { ids: readonly string[] }) {
  const { archivedBlocks } = useAppData()
  // The caller passes an empty list when the result names no archived blocks, and then nothing is
  // drawn.
  if (ids.length === 0) return null
  // A block used twice is named once: ids a, a, b give two names and the plural "blocks". An id
  // not found among the archived blocks stands in for its name.
  const names = [...new Set(ids)].map(
    (id) => archivedBlocks.find((block) => block.id === id)?.name ?? id,
  )
  return (
    <p className="text-caption wrap-anywhere text-text-3">
      Includes archived {names.length === 1 ? 'block' : 'blocks'}: {names.join(', ')}. Its content
      still composes into this prompt — restore or remove from Canvas to change.
    </p>
  )
}

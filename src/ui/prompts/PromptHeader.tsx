/*
 * Builds the header shared by the panes that show a prompt: badges, description, evaluation and
 * version history. The caller supplies the text to evaluate and the edit action, and the remaining
 * header props pass straight through. An unreadable prompt loses editing and the evaluate button
 * but keeps its history.
 */
import { type ComponentProps, useState } from 'react'
import type { ListedPrompt } from '../../shared/items.ts'
import { EvaluateButton } from '../assist/evaluation/EvaluateButton.tsx'
import { EvaluationCard } from '../assist/evaluation/EvaluationCard.tsx'
import { useEvaluation } from '../assist/evaluation/useEvaluation.ts'
import { Badge } from '../foundation/controls/Badge.tsx'
import { ItemHeader } from '../items/form/ItemHeader.tsx'
import { DetailDescription } from '../items/prompts/DetailDescription.tsx'
import { PromptVersionHistoryDialog } from '../items/versions/PromptVersionHistoryDialog.tsx'
import { promptToEntry } from '../library/entries/entries.ts'
import { isSkill, kindIdOf, PROMPT_KIND_BADGE_LABELS } from '../library/entries/promptKinds.ts'

interface PromptHeaderProps
  extends Pick<ComponentProps<typeof ItemHeader>, 'edit' | 'onClose' | 'marks' | 'links'> {
  /**
   * Also picks the badges: the kind is always shown, the type only if there is one and the prompt
   * isn't a Skill.
   */
  prompt: ListedPrompt
  /** As it reads once it is copied; undefined until that is known. */
  text: string | undefined
}

/** The head of a pane that shows a prompt, whatever its kind. */
export function PromptHeader({ prompt, text, edit, ...header }: PromptHeaderProps) {
  // The dialog gets the prompt while this is true and null otherwise, which is how it is opened
  // and closed.
  const [showsHistory, setShowsHistory] = useState(false)
  const entry = promptToEntry(prompt)
  // Evaluation is told of two kinds only; whatever isn't a document is evaluated as a prompt.
  const kind = prompt.kind === 'document' ? 'document' : 'prompt'
  // One evaluation state serves both the button that starts it and the card that shows it.
  const evaluation = useEvaluation({ kind, id: prompt.id, text })
  return (
    <ItemHeader
      {...header}
      entry={entry}
      // A damaged text can't be edited, only restored.
      edit={prompt.unreadable ? undefined : edit}
      onShowHistory={() => setShowsHistory(true)}
      description={prompt.description && <DetailDescription text={prompt.description} />}
      badges={
        <>
          <Badge>{PROMPT_KIND_BADGE_LABELS[kindIdOf(prompt)]}</Badge>
          {entry.type && !isSkill(prompt) && <Badge variant="secondary">{entry.type}</Badge>}
        </>
      }
    >
      {!prompt.unreadable && <EvaluateButton evaluation={evaluation} />}
      <EvaluationCard evaluation={evaluation} />
      <PromptVersionHistoryDialog
        prompt={showsHistory ? prompt : null}
        onClose={() => setShowsHistory(false)}
      />
    </ItemHeader>
  )
}

import { memo } from 'react'
import { PROMPT_SET_STATUS_WORDS } from '../../../shared/text/promptSets.ts'
import { Badge } from '../../foundation/controls/Badge.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import { PROMPT_KIND_BADGE_LABELS } from '../../library/entries/promptKinds.ts'
import { ArchivedBadge } from '../../library/ItemBadges.tsx'
import { MarkdownBeginning } from '../../markdown/MarkdownBeginning.tsx'
import type { CanvasEntry } from '../composition/build.ts'
import { setStepIncludes } from '../composition/changes.ts'
import { isMissing, type StepView } from '../steps/stepView.ts'
import { CanvasCard, type CardPlace } from './CanvasCard.tsx'
import { CardChoice } from './CardChoice.tsx'

interface CanvasStepCardProps extends CardPlace {
  entry: Extract<CanvasEntry, { kind: 'step' }>
  step: StepView
}

/** A prompt as a step of the set. */
export const CanvasStepCard = memo(({ entry, step, ...place }: CanvasStepCardProps) => {
  const { instanceId, change } = place
  const { name, kind, status, content, failed } = step
  const title = name ?? (status ? PROMPT_SET_STATUS_WORDS[status] : 'Loading…')
  return (
    <CanvasCard
      {...place}
      noun="step"
      name={title}
      removal={{ label: 'Remove step', hint: 'Remove from the prompt set' }}
      head={
        <>
          <h3
            dir="auto"
            title={title}
            className={cn('truncate font-medium', isMissing(step) && 'text-text-3')}
          >
            {title}
          </h3>
          {kind && <Badge variant="secondary">{PROMPT_KIND_BADGE_LABELS[kind]}</Badge>}
          {status === 'archived' && <ArchivedBadge />}
          {status && isMissing(step) && name !== null && (
            <Badge variant="outline">{PROMPT_SET_STATUS_WORDS[status]}</Badge>
          )}
        </>
      }
    >
      {failed && (
        <p role="status" className="text-small text-ember">
          This prompt couldn’t be read. Trying again…
        </p>
      )}
      {!failed && content !== '' && (
        <MarkdownBeginning item={step} className="line-clamp-3 text-ui text-text-2" />
      )}
      <div className="flex flex-wrap items-center gap-x-4 gap-y-1">
        <CardChoice
          label="Include Step Number"
          checked={entry.includeStep}
          onChange={(includeStep) => change(setStepIncludes(instanceId, { includeStep }))}
        />
        <CardChoice
          label="Include Name"
          checked={entry.includeName}
          onChange={(includeName) => change(setStepIncludes(instanceId, { includeName }))}
        />
      </div>
    </CanvasCard>
  )
})

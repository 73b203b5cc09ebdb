import type { PromptSetStepInfo } from '../../../shared/schemas/prompts.ts'
import { PROMPT_SET_STATUS_WORDS } from '../../../shared/text/promptSets.ts'
import { Badge } from '../../foundation/controls/Badge.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import { PROMPT_KIND_BADGE_LABELS } from '../../library/entries/promptKinds.ts'
import { ArchivedBadge } from '../../library/ItemBadges.tsx'

interface PromptSetStepsListProps {
  steps: readonly PromptSetStepInfo[]
  /** Opens a step's prompt, which may be archived; without it, the steps are only named. */
  onOpen?: (step: PromptSetStepInfo) => void
}

/** The prompts that a set runs, in order. */
export function PromptSetStepsList({ steps, onOpen }: PromptSetStepsListProps) {
  if (steps.length === 0) return <p className="text-text-3">This prompt set has no steps.</p>
  return (
    // Some six of them, so that the text below keeps its place.
    <ol className="-mx-1 max-h-39 shrink-0 overflow-y-auto px-1">
      {steps.map((step) => (
        <li key={step.step} className="flex min-h-6.5 items-center gap-2">
          <span className="flex size-4.5 shrink-0 items-center justify-center rounded-full border border-line-2 text-caps text-text-2 tabular-nums">
            {step.step}
          </span>
          <StepName step={step} onOpen={onOpen} />
          {step.kind && <Badge variant="secondary">{PROMPT_KIND_BADGE_LABELS[step.kind]}</Badge>}
          <StepStatus step={step} />
        </li>
      ))}
    </ol>
  )
}

function StepName({
  step,
  onOpen,
}: Pick<PromptSetStepsListProps, 'onOpen'> & { step: PromptSetStepInfo }) {
  const { name, status } = step
  const isUsable = status === undefined || status === 'archived'
  if (isUsable && onOpen && name !== null) {
    return (
      <button
        dir="auto"
        type="button"
        title={`Open ${name}`}
        onClick={() => onOpen(step)}
        className="truncate rounded-chip font-medium hover:text-accent"
      >
        {name}
      </button>
    )
  }
  return (
    <span
      dir="auto"
      title={name ?? undefined}
      className={cn('truncate', isUsable ? 'font-medium' : 'text-text-3')}
    >
      {name ?? PROMPT_SET_STATUS_WORDS[status ?? 'removed']}
    </span>
  )
}

/** A step without a name has its status in the name's place. */
function StepStatus({ step: { name, status } }: { step: PromptSetStepInfo }) {
  if (status === undefined || name === null) return null
  if (status === 'archived') return <ArchivedBadge />
  return <Badge variant="outline">{PROMPT_SET_STATUS_WORDS[status]}</Badge>
}

import type { Prompt } from '../../shared/items.ts'
import { Badge } from '../foundation/controls/Badge.tsx'
import { cn } from '../foundation/controls/cn.ts'
import { kindIdOf, PROMPT_KIND_BADGE_LABELS } from './entries/promptKinds.ts'

export function PromptKindBadge({ prompt }: { prompt: Prompt }) {
  return <Badge variant="secondary">{PROMPT_KIND_BADGE_LABELS[kindIdOf(prompt)]}</Badge>
}

export function ArchivedBadge({ className }: { className?: string }) {
  return <Badge className={cn('bg-ember-tint text-ember', className)}>Archived</Badge>
}

/** For a block that lives only inside one prompt. */
export function EmbeddedBadge({ className }: { className?: string }) {
  return (
    <Badge variant="outline" className={className}>
      Embedded
    </Badge>
  )
}

import { Sparkles } from 'lucide-react'
import { AI_PROVIDERS, LOCAL_AI_PROVIDER } from '../../../shared/ai/providers.ts'
import type { AiMarker } from '../../../shared/items.ts'
import { Badge } from '../../foundation/controls/Badge.tsx'
import { Hint } from '../../foundation/controls/Tooltip.tsx'

/** Marks a version that was saved with an AI suggestion in it. */
export function AiAssistVersionTag({ marker: { provider, model } }: { marker: AiMarker }) {
  const names = new Map<string, string>(
    Object.entries(AI_PROVIDERS).map(([id, { label }]) => [id, label]),
  )
  const label = names.get(provider) ?? provider
  // A local model is stored by the name of its file.
  const hasModel = model !== '' && provider !== LOCAL_AI_PROVIDER
  const description = `Includes a suggestion from ${label}${hasModel ? `, ${model}` : ''}`
  return (
    <Hint text={description}>
      <Badge
        variant="secondary"
        tabIndex={0}
        role="img"
        aria-label={`AI assist. ${description}`}
        aria-describedby={undefined}
      >
        <Sparkles aria-hidden />
        AI assist
      </Badge>
    </Hint>
  )
}

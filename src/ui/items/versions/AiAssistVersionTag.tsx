import { Sparkles } from 'lucide-react'
import { AI_PROVIDERS } from '../../../shared/ai/providers.ts'
import type { AiMarker } from '../../../shared/items.ts'
import { modelNameToShow } from '../../assist/modelNames.ts'
import { useAiAssist } from '../../assist/useAiAssist.tsx'
import { Badge } from '../../foundation/controls/Badge.tsx'
import { Hint } from '../../foundation/controls/Tooltip.tsx'

/** Marks a version that was saved with an AI suggestion in it. */
export function AiAssistVersionTag({ marker: { provider, model } }: { marker: AiMarker }) {
  const local = useAiAssist()?.status?.local
  const names = new Map<string, string>(
    Object.entries(AI_PROVIDERS).map(([id, { label }]) => [id, label]),
  )
  const label = names.get(provider) ?? provider
  const modelName = modelNameToShow(provider, model, local)
  const description = `Includes a suggestion from ${label}${modelName ? `, ${modelName}` : ''}`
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

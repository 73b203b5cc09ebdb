/**
 * Models that think before they answer, whether or not they are asked to. What they think counts
 * as written, so it needs room of its own. The others must hear nothing of it: some would begin to
 * think, some refuse the request.
 */
import type { AiProviderId } from '../../../shared/ai/providers.ts'

/** By the beginning of the model's name; null where nobody knows which models there are. */
const THINKING = {
  openai: /^(?:o[1-9]|gpt-[5-9](?!.*chat))/,
  anthropic: /^claude-[a-z]+-(?:[5-9]|\d\d)(?!\d)/,
  google: /^gemini-(?:[3-9]|2\.5-(?:pro|flash(?!-lite)))/,
  xai: /^grok-(?:3-mini|[4-9])(?!.*non-reasoning)/,
  'openai-compatible': null,
  local: null,
} satisfies Record<AiProviderId, RegExp | null>

/** Those of them that let one say how much. */
const CAN_THINK_LESS: Partial<Record<AiProviderId, RegExp>> = {
  // Since 5.1, they think only when they are asked to.
  openai: /^(?:o1|o3|o3-mini|o4-mini|gpt-5(?:-mini|-nano|-codex)?)(?:-20\d\d-\d\d-\d\d)?$/,
  anthropic: THINKING.anthropic,
  google: THINKING.google,
  xai: /^grok-(?:3-mini|4\.[3-9](?!\d)|[5-9])(?!.*non-reasoning)/,
}

const ROOM_TO_THINK = 32_000
/** More is refused. */
const MOST_TOKENS = 65_536

export function thinkingOptions(
  provider: AiProviderId,
  model: string,
  { maxTokens, littleThinking = false }: { maxTokens: number; littleThinking?: boolean },
): { maxOutputTokens: number; reasoning?: 'low' } {
  const name = model.trim()
  if (!THINKING[provider]?.test(name)) return { maxOutputTokens: maxTokens }
  const isLess = littleThinking && CAN_THINK_LESS[provider]?.test(name)
  return {
    maxOutputTokens: Math.min(MOST_TOKENS, maxTokens + ROOM_TO_THINK),
    ...(isLess && { reasoning: 'low' }),
  }
}

/** How much a model may write, and how long it may take for it. */
import type { AiInstructionSet } from '../../shared/ai/instructions/instructionSet.ts'
import { AI_ASSIST_TEXT_LIMIT, localAnswerTokens } from '../../shared/ai/limits.ts'
import { type AiProviderId, LOCAL_AI_PROVIDER } from '../../shared/ai/providers.ts'
import { type AiAssistTarget, isEvaluationTarget } from '../../shared/ai/targets.ts'
import { AI_TIMEOUT_MS } from './modelCall.ts'

export type AiBudget = {
  maxTokens: number
  /** For the local model only: the providers know best what suits theirs. */
  temperature?: number
  /** Without one, the limit is that of every request. */
  timeoutMs?: number
}

const AI_ASSIST_MAX_TOKENS = 4000
const MARKDOWN_DOC_HEADROOM_TOKENS = 2000
const MARKDOWN_DOC_MAX_TOKENS = 64_000
const CLOUD_MAX_TIMEOUT_MS = 300_000
const LOCAL_MAX_TIMEOUT_MS = 600_000
/** The slowest that a model is expected to write. */
const MIN_TOKENS_PER_SECOND = 10
const DOC_CHARS_PER_SECOND = 200

/**
 * For a rewrite or an evaluation by a cloud provider. `extraTokens`: what the text takes beyond one
 * in Latin letters. Its answer takes as much more.
 */
export function assistBudgetFor(
  target: AiAssistTarget,
  textLength: number,
  extraTokens = 0,
): AiBudget {
  if (target === 'markdownDoc') return markdownDocBudget(textLength, extraTokens)
  const maxTokens = AI_ASSIST_MAX_TOKENS + extraTokens
  const readsLongText = isEvaluationTarget(target) && textLength > AI_ASSIST_TEXT_LIMIT
  return readsLongText
    ? { maxTokens, timeoutMs: markdownDocBudget(textLength).timeoutMs }
    : { maxTokens }
}

/** A document comes back whole, so its room and time grow with it. */
function markdownDocBudget(textLength: number, extraTokens = 0) {
  const wanted = Math.ceil(textLength / 2) + MARKDOWN_DOC_HEADROOM_TOKENS + extraTokens
  const maxTokens = Math.min(MARKDOWN_DOC_MAX_TOKENS, Math.max(AI_ASSIST_MAX_TOKENS, wanted))
  const timeoutMs = AI_TIMEOUT_MS + Math.ceil(textLength / DOC_CHARS_PER_SECOND) * 1000
  return { maxTokens, timeoutMs: Math.min(CLOUD_MAX_TIMEOUT_MS, timeoutMs) }
}

export function localAssistBudget(
  set: AiInstructionSet,
  target: AiAssistTarget,
  text: string,
): AiBudget {
  return localBudget(set, localAnswerTokens(set, target, text))
}

/** For one reply of a chat. */
export function chatBudget(set: AiInstructionSet, provider: AiProviderId): AiBudget {
  if (provider === LOCAL_AI_PROVIDER) return localBudget(set, set.chatLimits.localReplyTokens)
  const maxTokens = set.chatLimits.cloudReplyTokens
  return { maxTokens, timeoutMs: Math.min(CLOUD_MAX_TIMEOUT_MS, writingTime(maxTokens)) }
}

/** For the local model's summary of earlier messages. */
export function chatSummaryBudget(set: AiInstructionSet): AiBudget {
  return localBudget(set, set.chatLimits.localSummaryTokens)
}

function localBudget(set: AiInstructionSet, maxTokens: number): AiBudget {
  const timeoutMs = Math.min(LOCAL_MAX_TIMEOUT_MS, writingTime(maxTokens))
  return { maxTokens, temperature: set.localTemperature, timeoutMs }
}

function writingTime(tokens: number): number {
  return AI_TIMEOUT_MS + Math.ceil(tokens / MIN_TOKENS_PER_SECOND) * 1000
}

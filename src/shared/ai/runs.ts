/** The log of AI runs, as both processes and a library's export read it. */
import type { EntityType } from '../items.ts'
import type { AiProviderId } from './providers.ts'
import { AI_ASSIST_TARGETS } from './targets.ts'

/** A chat's runs belong to the chat, all others to a block or a prompt. */
export const AI_RUN_TARGETS = [...AI_ASSIST_TARGETS, 'chat'] as const
export const AI_RUN_OUTCOMES = ['pending', 'accepted', 'discarded', 'failed', 'answered'] as const

export type AiRunTarget = (typeof AI_RUN_TARGETS)[number]
type AiRunOutcome = (typeof AI_RUN_OUTCOMES)[number]

export type TokenCounts = {
  inputTokens: number | null
  outputTokens: number | null
  reasoningTokens: number | null
  /** The input or the output count is an estimate. */
  tokensEstimated: boolean
  cacheReadTokens?: number | null
  cacheWriteTokens?: number | null
}

/** One request to a model. The two cache counts are left out when the provider gave none. */
export type AiRun = TokenCounts & {
  id: string
  createdAt: string
  provider: AiProviderId
  model: string
  target: AiRunTarget
  /** The block, prompt or chat; for an embedded block its prompt. Null for an unsaved item. */
  itemId: string | null
  outcome: AiRunOutcome
  errorMessage: string | null
  durationMs: number
}

/** A rewrite that the person took over in an editor; the next save names it. */
export type AcceptedAiRun = Pick<AiRun, 'target' | 'itemId'> & { runId: string }

/** Which rewrites a save of a block or a prompt can hold. */
const AI_RUN_TARGETS_FOR_OWNER: Readonly<Record<EntityType, readonly AiRunTarget[]>> = {
  block: ['block'],
  prompt: ['embeddedBlock', 'staticPrompt', 'markdownDoc'],
}

/** Whether a save can hold this rewrite. The item id is null while the item is being created. */
export function aiRunFitsSave(
  run: Pick<AiRun, 'target' | 'itemId'>,
  owner: EntityType,
  itemId: string | null,
): boolean {
  const isOwnTarget = AI_RUN_TARGETS_FOR_OWNER[owner].includes(run.target)
  return isOwnTarget && (run.itemId === null || run.itemId === itemId)
}

export type ChatProviderUsage = {
  provider: AiProviderId
  inputTokens: number
  estimated: boolean
  cacheReadTokens: number
}

export type TokenTotals = { inputTokens: number; outputTokens: number; reasoningTokens: number }

export type AiProviderActivity = TokenTotals & {
  provider: AiProviderId
  runs: number
  reported: TokenTotals
  estimated: TokenTotals
  includesEstimates: boolean
}

export type AiActivitySummary = {
  /** Null for all time. */
  since: string | null
  runs: number
  outcomes: Record<AiActivityOutcome, number>
  providers: AiProviderActivity[]
  /** The latest accepted rewrites. */
  recentAccepted: RecentAiRun[]
}

export type AiActivityOutcome =
  'accepted' | 'discarded' | 'failed' | 'noDecision' | 'evaluated' | 'answered'

export type RecentAiRun = Pick<
  AiRun,
  'id' | 'createdAt' | 'provider' | 'model' | 'target' | 'itemId'
> & { itemName: string | null }

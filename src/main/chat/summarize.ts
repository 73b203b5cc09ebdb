/** Lets the local model fold the earliest turns of a long chat into a summary. */
import { LOCAL_AI_PROVIDER } from '../../shared/ai/providers.ts'
import type { TokenCounts } from '../../shared/ai/runs.ts'
import type { FittedChatRequest } from '../../shared/chat/requests/fitChatRequest.ts'
import type { ChatSummaryMerge, ChatSummaryRequest } from '../../shared/chat/requests/summary.ts'
import type { AiBudget } from '../ai/budgets.ts'
import type { StreamResult } from '../ai/requests.ts'
import { openGenerateStream } from '../ai/stream.ts'
import { resolveTokenCounts } from '../library/aiRuns.ts'

export type ChatSummaryStep = {
  request: ChatSummaryRequest
  budget: AiBudget
  /** Joins what was written with the summary that the chat has. */
  merge: (added: string) => ChatSummaryMerge
  /** Stores the summary, and gives the reply's request with it where that fits. */
  apply: (summary: string) => FittedChatRequest | null
}

/** Null when the reply should go on with the request that it has. */
export async function summarizeEarlier(
  { request, budget, merge, apply }: ChatSummaryStep,
  model: string,
  gone: AbortSignal,
  count: (counts: TokenCounts) => void,
): Promise<FittedChatRequest | null> {
  /** Empty when it was stopped, too: half a summary is none. */
  async function write({ system, user }: ChatSummaryRequest): Promise<string> {
    const sent = { system, user }
    const stream = openGenerateStream({
      ...sent,
      ...budget,
      provider: LOCAL_AI_PROVIDER,
      model,
      signal: gone,
    })
    const { text, usage, stopped } = await wholeAnswer(stream.run())
    count(resolveTokenCounts(usage, sent, text))
    return stopped ? '' : text.trim()
  }

  const added = await write(request)
  if (added === '') return null
  const merged = merge(added)
  const summary = 'text' in merged ? merged.text : await write(merged.condense)
  return summary === '' ? null : apply(summary)
}

async function wholeAnswer(answer: AsyncGenerator<string, StreamResult>): Promise<StreamResult> {
  for (;;) {
    const { done, value } = await answer.next()
    if (done) return value
  }
}

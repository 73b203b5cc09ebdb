/**
 * The summary of a long chat's earliest turns, which the local model writes for itself: it
 * can read little, and would otherwise forget how the chat began.
 */

import { CHAT_SUMMARY_WORD_LIMIT_SLOT } from '../../ai/instructions/ids.ts'
import type { AiInstructionSet } from '../../ai/instructions/instructionSet.ts'
import { DEFAULT_LOCAL_CONTEXT_TOKENS, estimateTokens } from '../../ai/limits.ts'
import { LOCAL_AI_PROVIDER } from '../../ai/providers.ts'
import { instructionScopeFor } from '../../ai/requests/instructionTexts.ts'
import { cutText } from '../../cutText.ts'
import type { ChatTurn } from '../turns.ts'
import { TOOL_CALLS_NOTE_START } from '../words/toolCalls.ts'
import {
  type ChatFitOptions,
  chatInstruction,
  fitChatRequest,
  summaryContext,
} from './fitChatRequest.ts'

export type ChatSummaryRequest = { system: string; user: string; maxTokens: number }

type ChatSummaryPlan = {
  request: ChatSummaryRequest
  /** How many of the first turns it covers. */
  folded: number
}

/** The summary to keep, or a request that makes a grown one shorter. */
export type ChatSummaryMerge = { text: string } | { condense: ChatSummaryRequest }

/** The part of the context that is left free, so that the next turns fit without another summary. */
const CHAT_SUMMARY_HEADROOM = 0.25
const CHAT_SUMMARY_REPLY_CHARS = 400
const BLANK_LINE = '\n\n'
const TRANSCRIPT_LABELS = { user: 'Person', assistant: 'Assistant' }

/** Null where the turns fit as they are, or nothing can be folded. */
export function planChatSummary(
  set: AiInstructionSet,
  turns: readonly ChatTurn[],
  options: ChatFitOptions,
): ChatSummaryPlan | null {
  const { contextTokens = DEFAULT_LOCAL_CONTEXT_TOKENS } = options
  if (fitChatRequest(set, LOCAL_AI_PROVIDER, turns, options)?.omittedMessages === 0) return null

  const scope = instructionScopeFor(set, LOCAL_AI_PROVIDER)
  const { localSummaryTokens } = set.chatLimits
  const reserve = estimateTokens(`\n\n${summaryContext(set, scope, '')}`) + localSummaryTokens
  const headroom = Math.floor(contextTokens * CHAT_SUMMARY_HEADROOM)
  const tighter = fitChatRequest(set, LOCAL_AI_PROVIDER, turns, {
    ...options,
    summary: null,
    contextTokens: contextTokens - reserve - headroom,
  })
  const most = tighter?.omittedMessages ?? turns.length - 1
  const { system, maxTokens } = buildChatSummaryRequest(set, null, [])
  const room = contextTokens - estimateTokens(system) - maxTokens
  let folded = 0
  let transcript = ''
  for (const [index, turn] of turns.slice(0, most).entries()) {
    transcript += (index > 0 ? BLANK_LINE : '') + transcriptOf(turn)
    if (estimateTokens(transcript) > room) break
    // What stays must begin with the person.
    if (turns[index + 1]?.role === 'user') folded = index + 1
  }
  if (folded === 0) return null
  return { request: buildChatSummaryRequest(set, null, turns.slice(0, folded)), folded }
}

export function mergeChatSummary(
  set: AiInstructionSet,
  stored: string | null,
  added: string,
): ChatSummaryMerge {
  const earlier = stored?.trim() ?? ''
  const text = [earlier, added.trim()].filter((part) => part !== '').join('\n\n')
  const fits = estimateTokens(text) <= set.chatLimits.localSummaryTokens
  return earlier === '' || fits ? { text } : { condense: buildChatSummaryRequest(set, text, []) }
}

export function buildChatSummaryRequest(
  set: AiInstructionSet,
  earlier: string | null,
  turns: readonly ChatTurn[],
): ChatSummaryRequest {
  const scope = instructionScopeFor(set, LOCAL_AI_PROVIDER)
  const maxTokens = set.chatLimits.localSummaryTokens
  const known = earlier?.trim() ? [summaryContext(set, scope, earlier)] : []
  return {
    system: chatInstruction(set, LOCAL_AI_PROVIDER, 'chatSummary').replaceAll(
      CHAT_SUMMARY_WORD_LIMIT_SLOT,
      String(chatSummaryWordLimit(maxTokens)),
    ),
    user: [...known, ...turns.map(transcriptOf)].join(BLANK_LINE),
    maxTokens,
  }
}

function transcriptOf({ role, content }: ChatTurn): string {
  const text = role === 'assistant' ? summaryReplyText(content) : content
  return `${TRANSCRIPT_LABELS[role]}: ${text}`
}

/** Three words take about four tokens. */
function chatSummaryWordLimit(maxTokens: number): number {
  return Math.max(10, Math.round((maxTokens * 0.75) / 10) * 10)
}

/** Long replies are shortened; what they changed in the library is kept. */
export function summaryReplyText(content: string): string {
  if (content.length <= CHAT_SUMMARY_REPLY_CHARS) return content
  const noteAt = content.lastIndexOf(`\n\n${TOOL_CALLS_NOTE_START}`)
  const text = noteAt < 0 ? content : content.slice(0, noteAt)
  if (text.length <= CHAT_SUMMARY_REPLY_CHARS) return content
  const note = content.slice(text.length)
  return `${cutText(text, CHAT_SUMMARY_REPLY_CHARS).trimEnd()} …${note}`
}

/**
 * Builds what one message of a chat sends: the instructions, and as much of the conversation
 * as the model can read. The oldest turns are left out first, the newest never.
 */
import type { AiInstructionId, AiInstructionScope } from '../../ai/instructions/ids.ts'
import type { AiInstructionSet } from '../../ai/instructions/instructionSet.ts'
import { DEFAULT_LOCAL_CONTEXT_TOKENS, estimateTokens } from '../../ai/limits.ts'
import { type AiProviderId, LOCAL_AI_PROVIDER } from '../../ai/providers.ts'
import { entryText, instructionScopeFor } from '../../ai/requests/instructionTexts.ts'
import type { ChatTurn } from '../turns.ts'

/** What goes along with the conversation. */
export type ChatFitExtras = {
  tools?: boolean
  guides?: boolean
  /** What the definitions of the tools take. */
  toolTokens?: number
  /** The text of the chat's skill. */
  skill?: string | null
}

export type FittedChatRequest = {
  system: string
  /** Whose instructions the texts are. */
  scope: AiInstructionScope
  messages: ChatTurn[]
  /** How many of the oldest turns were left out. */
  omittedMessages: number
  maxTokens: number
}

export type ChatFitOptions = ChatFitExtras & {
  /** Of the local model; a cloud provider's limit stands in the instruction set. */
  contextTokens?: number
  /** Of the turns before these. */
  summary?: string | null
}

/** Null when not even the last turn fits. */
export function fitChatRequest(
  set: AiInstructionSet,
  provider: AiProviderId,
  turns: readonly ChatTurn[],
  options: ChatFitOptions = {},
): FittedChatRequest | null {
  const scope = instructionScopeFor(set, provider)
  const system = systemText(set, scope, options)
  const maxTokens = chatReplyTokens(set, provider)
  const { contextTokens = DEFAULT_LOCAL_CONTEXT_TOKENS, toolTokens = 0 } = options
  const context = provider === LOCAL_AI_PROVIDER ? contextTokens : set.chatLimits.cloudContextTokens
  const room = context - toolTokens - estimateTokens(system) - maxTokens

  const sizes = turns.map(({ content }) => estimateTokens(content))
  let total = sizes.reduce((sum, size) => sum + size, 0)
  let first = 0
  const leaveOut = () => {
    total -= sizes[first] ?? 0
    first += 1
  }
  while (total > room && first < turns.length - 1) {
    leaveOut()
    while (turns[first]?.role === 'assistant' && first < turns.length - 1) leaveOut()
  }
  if (turns.length === 0 || total > room) return null
  const messages = turns.slice(first).map(({ role, content }) => ({ role, content }))
  return { system, scope, messages, omittedMessages: first, maxTokens }
}

/** How long a reply may get. */
function chatReplyTokens(set: AiInstructionSet, provider: AiProviderId): number {
  const { localReplyTokens, cloudReplyTokens } = set.chatLimits
  return provider === LOCAL_AI_PROVIDER ? localReplyTokens : cloudReplyTokens
}

export function chatTooLongMessage(provider: AiProviderId): string {
  return provider === LOCAL_AI_PROVIDER
    ? 'This message is too long for the local model. Shorten it, or choose a cloud provider for this chat.'
    : 'This message is too long to send. Shorten it and try again.'
}

/** An instruction as the provider gets it. */
export function chatInstruction(
  set: AiInstructionSet,
  provider: AiProviderId,
  id: AiInstructionId,
): string {
  return trimmedText(set, instructionScopeFor(set, provider), id)
}

export function summaryContext(
  set: AiInstructionSet,
  scope: AiInstructionScope,
  summary: string,
): string {
  return `${trimmedText(set, scope, 'userTurn.chatSummary')}\n${summary.trim()}`
}

function systemText(
  set: AiInstructionSet,
  scope: AiInstructionScope,
  { tools, guides, skill, summary }: ChatFitOptions,
): string {
  const text = (id: AiInstructionId) => trimmedText(set, scope, id)
  const parts = [text('chat')]
  if (tools) parts.push(text('chatTools'))
  if (guides) parts.push(text('chatGuides'))
  if (skill?.trim()) parts.push(`${text('userTurn.chatSkill')}\n${skill.trim()}`)
  if (summary?.trim()) parts.push(summaryContext(set, scope, summary))
  return parts.join('\n\n')
}

function trimmedText(
  set: AiInstructionSet,
  scope: AiInstructionScope,
  id: AiInstructionId,
): string {
  return entryText(set, scope, id).trim()
}

/**
 * From a chat and the messages that a reply answers to the request that its model gets.
 * Nothing is stored here: what can't be sent is refused.
 */
import type { AiInstructionSet } from '../../shared/ai/instructions/instructionSet.ts'
import { DEFAULT_LOCAL_CONTEXT_TOKENS, estimateTokens } from '../../shared/ai/limits.ts'
import { AI_PROVIDER_IDS, type AiProviderId, LOCAL_AI_PROVIDER } from '../../shared/ai/providers.ts'
import type { ChatSummary } from '../../shared/chat/chats.ts'
import { localToolCategoriesOn } from '../../shared/chat/offering/categories.ts'
import {
  type ChatFitExtras,
  chatTooLongMessage,
  type FittedChatRequest,
  fitChatRequest,
} from '../../shared/chat/requests/fitChatRequest.ts'
import { mergeChatSummary, planChatSummary } from '../../shared/chat/requests/summary.ts'
import {
  chatTurnsWithSources,
  messagesAfterSummary,
  type SentMessage,
  type SourcedTurn,
  withoutUnanswered,
} from '../../shared/chat/requests/turns.ts'
import { skillToolCategories } from '../../shared/chat/skills.ts'
import { AppError } from '../../shared/errors.ts'
import { type AiBudget, chatBudget, chatSummaryBudget } from '../ai/budgets.ts'
import { localModel } from '../ai/localModel.ts'
import type { TooLong } from '../ai/providers/tooLong.ts'
import { isProviderSetUp } from '../ai/status.ts'
import { getSettings } from '../storage/settings.ts'
import { chatModelFor } from './chatProvider.ts'
import { getChatLoadedTools, getEarlierSummary, saveEarlierSummary } from './chats.ts'
import { believeTooLong, toldContextTokens } from './contextRoom.ts'
import { chatSkillText } from './skills.ts'
import type { ChatSummaryStep } from './summarize.ts'
import { type ChatToolPlan, planChatTools } from './tools.ts'

const SKILL_TOO_LONG =
  'The skill of this chat has become too long to be sent along. Shorten it, or choose another one above.'

export type PreparedReply = Pick<ChatSummary, 'provider' | 'model'> & {
  chatId: string
  request: FittedChatRequest
  budget: AiBudget
  tools: ChatToolPlan | null
  /** The local model first has to fold the earliest turns. */
  summary: ChatSummaryStep | null
  /** With less in it, after the server has refused what was sent as too long. */
  refit: (told: TooLong, sent: FittedChatRequest) => PreparedReply
}

/** `unfinished` is what the model has to know of its last try; the person said none of it. */
export function prepareReply(
  chat: ChatSummary,
  history: readonly SentMessage[],
  unfinished: readonly SentMessage[] = [],
): PreparedReply {
  if (!AI_PROVIDER_IDS.some(isProviderSetUp)) {
    throw new AppError(
      400,
      'Set up an AI provider first: download the local model, or add an API key, in Settings → AI & connected apps.',
    )
  }
  const { id: chatId, provider, skillId } = chat
  const model = chatModelFor(provider, chat.model)
  const isLocal = provider === LOCAL_AI_PROVIDER
  const { set, contextTokens, tighter } = limitsFor({ chatId, provider, model })
  const earlier = isLocal ? getEarlierSummary(chatId) : null
  const after = messagesAfterSummary(history, earlier?.throughMessageId ?? null)
  const summary = after.covered && earlier ? earlier.text : null
  const skill = chatSkillText(set, skillId, provider)
  const planned = planToolsFor(chat, history)

  const fit = (
    messages: readonly SentMessage[],
    extras: ChatFitExtras,
    limits: AiInstructionSet,
  ) => {
    const turns = chatTurnsWithSources([...messages, ...unfinished])
    const options = { ...extras, contextTokens }
    const request =
      fitChatRequest(limits, provider, turns, { ...options, summary }) ??
      (summary ? fitChatRequest(limits, provider, turns, options) : null)
    return request && { request, turns }
  }
  /** An answer without tools is better than none, and so is a short one. */
  function fitAnyhow(messages: readonly SentMessage[], skill: string | null) {
    for (const [tools, limits] of [
      [planned, set],
      [null, set],
      [null, tighter],
    ] as const) {
      const extras = extrasFor(tools, skill)
      const fitted = fit(messages, extras, limits)
      if (fitted) return { ...fitted, extras, tools }
    }
    return null
  }
  const last = withoutUnanswered(after.messages)
  const fitted = fitAnyhow(after.messages, skill) ?? fitAnyhow(last, skill)
  if (!fitted) {
    const isSkillTooLong = skill !== null && fitAnyhow(last, null) !== null
    throw new AppError(400, isSkillTooLong ? SKILL_TOO_LONG : chatTooLongMessage(provider))
  }

  const { request, turns, extras, tools } = fitted
  const options = { ...extras, contextTokens, summary }
  const canFold = isLocal && request.omittedMessages > 0
  return {
    chatId,
    provider,
    model,
    request,
    budget: { ...chatBudget(set, provider), maxTokens: request.maxTokens },
    tools,
    summary: canFold ? planSummaryStep(set, chatId, turns, options) : null,
    refit(told, { system, messages }) {
      const texts = [system, ...messages.map(({ content }) => content)]
      const estimated = texts.reduce((sum, text) => sum + estimateTokens(text), tools?.tokens ?? 0)
      believeTooLong({ chatId, provider, model }, estimated, told)
      return prepareReply(chat, history, unfinished)
    },
  }
}

/** The person's limits, as far as the model has room for them. */
function limitsFor(asked: { chatId: string; provider: AiProviderId; model: string }) {
  const { aiInstructions: set } = getSettings()
  const { chatLimits } = set
  const isLocal = asked.provider === LOCAL_AI_PROVIDER
  const known = isLocal
    ? (localModel().installed()?.contextSize ?? DEFAULT_LOCAL_CONTEXT_TOKENS)
    : chatLimits.cloudContextTokens
  const told = toldContextTokens(asked, known)
  const contextTokens = told ?? known
  const within = (replyPart: number): AiInstructionSet => {
    if (!isLocal && told === null) return set
    const reply = Math.floor(contextTokens * replyPart)
    return {
      ...set,
      chatLimits: {
        localReplyTokens: Math.min(chatLimits.localReplyTokens, reply),
        localSummaryTokens: Math.min(chatLimits.localSummaryTokens, Math.floor(contextTokens / 4)),
        cloudReplyTokens: Math.min(chatLimits.cloudReplyTokens, reply),
        cloudContextTokens: contextTokens,
      },
    }
  }
  return { contextTokens, set: within(1 / 2), tighter: within(1 / 8) }
}

function planToolsFor(chat: ChatSummary, history: readonly SentMessage[]): ChatToolPlan | null {
  const { id, provider, skillId } = chat
  const { externalAccess, chatLocalTools } = getSettings()
  const isLocal = provider === LOCAL_AI_PROVIDER
  const asked = history.filter(({ role }) => role === 'user').map(({ content }) => content)
  return planChatTools({
    provider,
    model: chatModelFor(provider, chat.model),
    mode: externalAccess,
    localOn: localToolCategoriesOn(chatLocalTools, localModel().installed()?.toolLevel ?? 'small'),
    routingTexts: asked.slice(-2),
    forced: skillToolCategories(skillId),
    loaded: isLocal ? [] : getChatLoadedTools(id),
  })
}

function extrasFor(tools: ChatToolPlan | null, skill: string | null): ChatFitExtras {
  const { library = false, guides = false } = tools?.kinds ?? {}
  return { tools: library, guides, toolTokens: tools?.tokens ?? 0, skill }
}

type SummaryOptions = ChatFitExtras & { contextTokens: number; summary: string | null }

function planSummaryStep(
  set: AiInstructionSet,
  chatId: string,
  turns: readonly SourcedTurn[],
  options: SummaryOptions,
): ChatSummaryStep | null {
  const plan = planChatSummary(set, turns, options)
  const through = plan && turns[plan.folded - 1]?.lastMessageId
  if (!through) return null
  return {
    request: plan.request,
    budget: chatSummaryBudget(set),
    merge: (added) => mergeChatSummary(set, options.summary, added),
    apply(summary) {
      saveEarlierSummary(chatId, summary, through)
      const left = turns.slice(plan.folded)
      return fitChatRequest(set, LOCAL_AI_PROVIDER, left, { ...options, summary })
    },
  }
}

/**
 * From a chat and the messages that a reply answers to the request that its model gets.
 * Nothing is stored here: what can't be sent is refused.
 */
import { DEFAULT_LOCAL_CONTEXT_TOKENS } from '../../shared/ai/limits.ts'
import { AI_PROVIDER_IDS, LOCAL_AI_PROVIDER } from '../../shared/ai/providers.ts'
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
} from '../../shared/chat/requests/turns.ts'
import { skillToolCategories } from '../../shared/chat/skills.ts'
import { AppError } from '../../shared/errors.ts'
import { type AiBudget, chatBudget, chatSummaryBudget } from '../ai/budgets.ts'
import { localModel } from '../ai/localModel.ts'
import { isProviderSetUp } from '../ai/status.ts'
import { getSettings } from '../storage/settings.ts'
import { chatModelFor } from './chatProvider.ts'
import { getChatLoadedTools, getEarlierSummary, saveEarlierSummary } from './chats.ts'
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
  const { aiInstructions: set } = getSettings()
  const isLocal = provider === LOCAL_AI_PROVIDER
  const contextTokens = isLocal
    ? (localModel().installed()?.contextSize ?? DEFAULT_LOCAL_CONTEXT_TOKENS)
    : undefined
  const earlier = isLocal ? getEarlierSummary(chatId) : null
  const after = messagesAfterSummary(history, earlier?.throughMessageId ?? null)
  const summary = after.covered && earlier ? earlier.text : null
  const turns = chatTurnsWithSources([...after.messages, ...unfinished])
  const skill = chatSkillText(set, skillId, provider)

  const fit = (extras: ChatFitExtras) => {
    const options = { ...extras, contextTokens }
    return (
      fitChatRequest(set, provider, turns, { ...options, summary }) ??
      (summary ? fitChatRequest(set, provider, turns, options) : null)
    )
  }
  let tools = planToolsFor(chat, history)
  let extras = extrasFor(tools, skill)
  let request = fit(extras)
  if (!request && tools) {
    // An answer without tools is better than none.
    tools = null
    extras = extrasFor(null, skill)
    request = fit(extras)
  }
  if (!request) {
    const isSkillTooLong = skill !== null && fit({ ...extras, skill: null }) !== null
    throw new AppError(400, isSkillTooLong ? SKILL_TOO_LONG : chatTooLongMessage(provider))
  }

  const options = { ...extras, contextTokens, summary }
  const canFold = isLocal && request.omittedMessages > 0
  return {
    chatId,
    provider,
    model: chatModelFor(provider, chat.model),
    request,
    budget: chatBudget(set, provider),
    tools,
    summary: canFold ? planSummaryStep(chatId, turns, options) : null,
  }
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

type SummaryOptions = ChatFitExtras & { contextTokens: number | undefined; summary: string | null }

function planSummaryStep(
  chatId: string,
  turns: readonly SourcedTurn[],
  options: SummaryOptions,
): ChatSummaryStep | null {
  const { aiInstructions: set } = getSettings()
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

/** The sentences of the chat screen: where messages go, what they cost, what a chat may do. */
import type { LocalModelStatus } from '../../../shared/ai/localModel.ts'
import { AI_PROVIDERS, type AiProviderId, LOCAL_AI_PROVIDER } from '../../../shared/ai/providers.ts'
import type { ChatProviderUsage } from '../../../shared/ai/runs.ts'
import type { ChatMessage, OpenedChat } from '../../../shared/chat/chats.ts'
import { listWords } from '../../../shared/text/listWords.ts'
import { modelNameToShow } from '../../assist/modelNames.ts'

export const UNTITLED_CHAT = 'New chat'

export const CHAT_MEMORY = {
  title: 'How chat memory works',
  intro:
    'Each message you send includes the conversation so far, so the model can follow along. Models can only read so much at once.',
  sections: [
    {
      heading: 'Local model',
      text: 'When a chat grows past what the model can read, Brindlewick summarizes the earliest messages and sends the summary with each new message. You can read the summary in the chat.',
    },
    {
      heading: 'Cloud providers',
      text: "The most recent part of the chat is sent with each message, up to a limit you can change in Settings. Your provider charges for what is sent each time; Brindlewick uses the provider's caching where it's available, so repeated parts cost less.",
    },
    {
      heading: 'Where your chats are kept',
      text: "Brindlewick saves your chat history on this computer only. With the local model, nothing leaves the computer. With a cloud provider, each message and the conversation sent with it also go to that provider, and the provider's own terms decide how long they keep it.",
    },
  ],
  link: 'Learn more about chat and context',
}

export function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}

/** Who wrote a message. */
export function chatSpeaker(
  { role, provider, model }: ChatMessage,
  local: LocalModelStatus | undefined,
): string {
  if (role === 'user') return 'You'
  if (!provider) return 'Reply'
  const name = modelNameToShow(provider, model, local)
  return AI_PROVIDERS[provider].label + (name ? ` · ${name}` : '')
}

export function chatProviderNotice(provider: AiProviderId): string {
  const { label } = AI_PROVIDERS[provider]
  switch (provider) {
    case 'local':
      return 'Private: this chat stays on this computer.'
    case 'openai-compatible':
      return `Messages in this chat are sent to your ${label}, and any charges go to your account there.`
  }
  return `Messages in this chat are sent to ${label} and charged to your ${label} account.`
}

/** Whoever never sent a conversation to a provider should know before it happens. */
export function asksBeforeProviderSwitch(
  current: AiProviderId,
  next: AiProviderId,
  hasMessages: boolean,
): boolean {
  return hasMessages && next !== current && next !== LOCAL_AI_PROVIDER
}

export function providerSwitchQuestion(
  next: AiProviderId,
  earlier: readonly AiProviderId[],
): { title: string; text: string } {
  const to = providerInSentence(next)
  const cloud = [...new Set(earlier.filter((provider) => provider !== LOCAL_AI_PROVIDER))]
  const hasLocal = earlier.includes(LOCAL_AI_PROVIDER)
  const soFar =
    cloud.length === 0
      ? 'Messages in this chat have stayed on this computer.'
      : hasLocal
        ? 'Some messages in this chat have stayed on this computer.'
        : `Messages in this chat have been sent to ${listWords(cloud.map(providerInSentence))}.`
  return {
    title: `Switch this chat to ${to}?`,
    text: `${soFar} Switching sends the recent conversation to ${to} with your next message. To use ${to} without sending earlier messages, start a new chat.`,
  }
}

export function omittedMessagesNote(count: number): string {
  const subject =
    count === 1 ? "1 earlier message wasn't" : `${count.toLocaleString()} earlier messages weren't`
  return `${subject} sent with this one, so the chat fits what the model can read at once.`
}

/** What the cloud providers got; null when they got nothing. */
export function chatUsageLine(usage: readonly ChatProviderUsage[]): string | null {
  const sent = usage.filter(({ inputTokens }) => inputTokens > 0)
  if (sent.length === 0) return null
  const parts = sent.map(({ provider, inputTokens, estimated, cacheReadTokens }) => {
    const isOne = inputTokens === 1 && !estimated
    const unit = isOne ? 'token' : 'tokens'
    const to = AI_PROVIDERS[provider].label
    const cached = Math.min(cacheReadTokens, inputTokens)
    const fromCache = cached > 0 ? cached.toLocaleString('en-US') : null
    const cacheNote =
      fromCache &&
      (sent.length === 1
        ? `, ${fromCache} of them from the cache`
        : ` (${fromCache} from the cache)`)
    return `${usageCount(inputTokens, estimated)} ${unit} to ${to}${cacheNote ?? ''}`
  })
  const about = sent.some(({ estimated }) => estimated) ? 'about ' : ''
  return `Sent in this chat: ${about}${listWords(parts)}`
}

/** An estimate is rounded, so that it doesn't look exact. */
function usageCount(tokens: number, estimated: boolean): string {
  const step = tokens >= 1000 ? 100 : 10
  const shown = estimated ? Math.max(step, Math.round(tokens / step) * step) : tokens
  return shown.toLocaleString('en-US')
}

/** Null when AI apps, and so the chat, may do nothing in the library. */
export function libraryAccessLine(
  access: OpenedChat['libraryAccess'],
  provider: AiProviderId,
  allowsAll: boolean,
): string | null {
  if (access === 'off') return null
  const asks = allowsAll
    ? 'You allowed all its changes until Brindlewick closes.'
    : 'It asks you before each change.'
  const line =
    access === 'full'
      ? `This chat can find and change blocks, prompts and folders in your library. ${asks}`
      : 'This chat can read your library but not change it.'
  const isLocal = provider === LOCAL_AI_PROVIDER
  return isLocal ? `${line} The local model uses only the tools on in Settings → Chat.` : line
}

function providerInSentence(provider: AiProviderId): string {
  const { label } = AI_PROVIDERS[provider]
  return provider === 'openai-compatible' ? `your ${label}` : label
}

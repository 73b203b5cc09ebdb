/** The records of chats, as the window and the back end exchange them. */
import type { AiProviderId } from '../ai/providers.ts'
import type { ChatProviderUsage } from '../ai/runs.ts'

/** A chat in the list. */
export type ChatSummary = {
  id: string
  /** Empty for an untitled chat. */
  title: string
  provider: AiProviderId
  model: string
  createdAt: string
  updatedAt: string
  messageCount: number
  /** Of the prompts that messages were sent from. */
  promptIds: string[]
  /** Of a built-in chat skill, or of a Skill or document of the library. */
  skillId: string | null
}

export type ChatDetail = ChatSummary & {
  messages: ChatMessage[]
  earlierSummary: EarlierSummary | null
  /** Of cloud providers. */
  usage: ChatProviderUsage[]
}

/** With what AI apps, and so the chat, may do in the library. */
export type OpenedChat = ChatDetail & {
  libraryAccess: 'off' | 'read-only' | 'full'
  /** The person has said yes to every change to come, until Brindlewick closes. */
  allowsAll: boolean
}

export type ChatMessage = {
  id: string
  conversationId: string
  role: 'user' | 'assistant'
  content: string
  /** These two are null for the person's own messages. */
  provider: AiProviderId | null
  model: string | null
  promptId: string | null
  toolCalls: ChatToolCall[]
  /** A reply that is being written stands as "stopped" until it ends. */
  status: 'complete' | 'stopped' | 'failed'
  error: string | null
  createdAt: string
}

/** A whole answer, for who reads no events. */
export type ChatReply = {
  /** Null when the chat was deleted meanwhile. */
  message: ChatMessage | null
  userMessage: ChatMessage
  omittedMessages: number
}

/** What the local model remembers of the messages that no longer fit. */
export type EarlierSummary = { text: string; throughMessageId: string; updatedAt: string }

/** What a line about a tool call can lead to. */
export type ToolItemKind = 'block' | 'prompt' | 'folder'

/** A tool call that has ended, as a line under the reply. */
export type ChatToolCall = {
  name: string
  label: string
  ok: boolean
  /** What the tool said of its failure. */
  error: string | null
  /** What the call read, made or changed. */
  item: { kind: ToolItemKind; id: string; name: string } | null
  /** The person didn't allow the change. */
  declined?: true
}

/** What a card tells about a change before it is made. */
export type ApprovalRequest = { action: string; changes: ApprovalChange[] }

/** One thing that changes: what goes, where that is known, and what comes; null is nothing. The same in both stays. */
export type ApprovalChange = { label: string; before: string | null; after: string | null }

export const APPROVAL_DECISIONS = ['allow', 'allowChat', 'deny'] as const
export type ApprovalDecision = (typeof APPROVAL_DECISIONS)[number]

export const CHAT_MESSAGE_TEXT_LIMIT = 100_000
export const CHAT_TITLE_MAX = 120

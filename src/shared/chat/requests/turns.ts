/** A stored conversation as the turns that a model reads. */

import { withClosedFence } from '../../markdown/withClosedFence.ts'
import type { ChatMessage } from '../chats.ts'
import type { ChatTurn } from '../turns.ts'
import { toolCallsNote } from '../words/toolCalls.ts'

/** A stored message, or the one that is being sent: it has no id yet. */
export type SentMessage = Pick<ChatMessage, 'role' | 'content' | 'status'> &
  Partial<Pick<ChatMessage, 'id' | 'toolCalls'>>

export type SourcedTurn = ChatTurn & {
  /** Of the last stored message in it. */
  lastMessageId?: string
}

const BLANK_LINE = '\n\n'

/** Turns alternate: what stands beside its like joins it. A reply that says nothing is left out. */
export function chatTurnsWithSources(messages: readonly SentMessage[]): SourcedTurn[] {
  const turns: SourcedTurn[] = []
  for (const message of messages) {
    const { role, id } = message
    const content = role === 'assistant' ? assistantTurnText(message) : message.content
    if (role === 'assistant' && content.trim() === '') continue
    const source = id === undefined ? {} : { lastMessageId: id }
    const last = turns.at(-1)
    if (last?.role === role) {
      turns[turns.length - 1] = { role, content: last.content + BLANK_LINE + content, ...source }
    } else {
      turns.push({ role, content, ...source })
    }
  }
  return turns
}

/**
 * Of the messages that nothing has answered yet, only the last. In one turn they may be too long for
 * the model, and nothing would ever answer them.
 */
export function withoutUnanswered<Message extends SentMessage>(
  messages: readonly Message[],
): readonly Message[] {
  const last = messages.findLastIndex(({ role }) => role === 'user')
  const answered = messages.findLastIndex(
    (message, index) =>
      index < last && message.role === 'assistant' && assistantTurnText(message).trim() !== '',
  )
  return [...messages.slice(0, answered + 1), ...messages.slice(last)]
}

/** A failed reply counts only by what it changed. */
function assistantTurnText({ content, status, toolCalls = [] }: SentMessage): string {
  const text = status === 'failed' ? '' : content
  const parts = [withClosedFence(text), toolCallsNote(toolCalls)]
  return parts.filter((part) => part.trim() !== '').join(BLANK_LINE)
}

/** `covered` is false when the summary speaks of none of these messages. */
export function messagesAfterSummary<Message extends SentMessage>(
  messages: readonly Message[],
  throughMessageId: string | null,
): { messages: readonly Message[]; covered: boolean } {
  const last = throughMessageId ? messages.findIndex(({ id }) => id === throughMessageId) : -1
  return { messages: messages.slice(last + 1), covered: last >= 0 }
}

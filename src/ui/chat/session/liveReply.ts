/** A reply while it is being written: how each event changes it, and how it joins its chat. */
import type { ApprovalRequest, ChatMessage, ChatToolCall } from '../../../shared/chat/chats.ts'
import type { ChatStreamEvent } from '../../../shared/chat/events.ts'

export interface LiveReply {
  chatId: string
  /** Of the reply that is written again; null for a new message. */
  retryOf: string | null
  /** What the reply answers; null when it is written again. */
  userMessage: ChatMessage | null
  reply: ChatMessage
  /** In the order in which they were first called. */
  tools: readonly LiveToolLine[]
  summarizing: boolean
}

export interface LiveToolLine {
  callId: string
  name: string
  /** Null while it runs or waits. */
  call: ChatToolCall | null
  approval?: WaitingApproval
}

export interface WaitingApproval {
  approvalId: string
  request: ApprovalRequest
  /** An answer is on its way. */
  answering: boolean
}

type ProgressEvent = Exclude<ChatStreamEvent, { type: 'done' | 'error' }>

export function withProgress(live: LiveReply, event: ProgressEvent): LiveReply {
  const { reply, userMessage } = live
  switch (event.type) {
    case 'start': {
      const { messageId: id, userMessageId, provider, model } = event
      return {
        ...live,
        userMessage: userMessage && { ...userMessage, id: userMessageId },
        reply: { ...reply, id, provider, model },
      }
    }
    case 'status':
      return { ...live, summarizing: event.status === 'summarizing' }
    case 'delta':
      return {
        ...live,
        reply: { ...reply, content: reply.content + event.text },
        summarizing: false,
      }
    case 'approval': {
      const { callId, name, approvalId, request } = event
      const approval = { approvalId, request, answering: false }
      return { ...live, tools: withLine(live.tools, { callId, name, call: null, approval }) }
    }
    case 'tool': {
      const { callId, name, call } = event
      const known = live.tools.find((line) => line.callId === callId)
      // Its card, if there was one, has been answered.
      const tools = withLine(live.tools, { callId, name, call: call ?? known?.call ?? null })
      return { ...live, tools, reply: { ...reply, toolCalls: finishedToolCalls(tools) } }
    }
  }
}

export function withAnswering(live: LiveReply, approvalId: string, answering = true): LiveReply {
  const tools = live.tools.map((line) =>
    line.approval?.approvalId === approvalId
      ? { ...line, approval: { ...line.approval, answering } }
      : line,
  )
  return { ...live, tools }
}

export function waitingApprovals(tools: readonly LiveToolLine[]): WaitingApproval[] {
  return tools.flatMap(({ approval }) => (approval && !approval.answering ? [approval] : []))
}

/** The chat's messages with the reply in its place, live or finished. */
export function messagesWith(
  messages: readonly ChatMessage[],
  { retryOf, userMessage }: LiveReply,
  reply: ChatMessage,
): ChatMessage[] {
  if (retryOf) return messages.map((message) => (message.id === retryOf ? reply : message))
  const added = userMessage ? [userMessage, reply] : [reply]
  const ids = added.map(({ id }) => id)
  return [...messages.filter(({ id }) => !ids.includes(id)), ...added]
}

function withLine(lines: readonly LiveToolLine[], next: LiveToolLine): LiveToolLine[] {
  const isKnown = lines.some(({ callId }) => callId === next.callId)
  return isKnown
    ? lines.map((line) => (line.callId === next.callId ? next : line))
    : [...lines, next]
}

function finishedToolCalls(lines: readonly LiveToolLine[]): ChatToolCall[] {
  return lines.flatMap(({ call }) => call ?? [])
}

/*
 * Groups the calls for chats and for the draft message. Most name a route and let `ask` fill in
 * its ids; the two streaming ones build the path themselves and pass it to `streamEvents` with the
 * caller's options.
 */
import type { ApprovalDecision } from '../../../shared/chat/chats.ts'
import type { ChatStreamEvent } from '../../../shared/chat/events.ts'
import type { ChatInput, ChatPatch, ChatSendInput } from '../../../shared/schemas/chats.ts'
import { pathSegment } from '../../../shared/schemas/ids.ts'
import { ask } from './ask.ts'
import { type StreamOptions, streamEvents } from './request.ts'

export const chats = {
  list: () => ask('GET /chats'),
  get: (id: string) => ask('GET /chats/:id', { id }),
  // `{}` is truthy, so a chat created without input still sends a JSON body.
  create: (input: ChatInput = {}) => ask('POST /chats', {}, input),
  update: (id: string, patch: ChatPatch) => ask('PATCH /chats/:id', { id }, patch),
  remove: (id: string) => ask('DELETE /chats/:id', { id }),
  /** The message that is being written. */
  draft: () => ask('GET /chat-draft'),
  keepDraft: (text: string) => ask('PUT /chat-draft', {}, { text }),
  removeAll: () => ask('DELETE /chats'),

  // `streamEvents` takes a finished path, so the id goes through `pathSegment` here. `stream:
  // true` comes last and wins over a field of that name in `message`.
  sendStream: async (id: string, message: ChatSendInput, options: StreamOptions<ChatStreamEvent>) =>
    streamEvents(`/chats/${pathSegment(id)}/messages`, { ...message, stream: true }, options),
  /** Writes the last reply again. */
  retryStream: async (id: string, messageId: string, options: StreamOptions<ChatStreamEvent>) =>
    streamEvents(
      `/chats/${pathSegment(id)}/messages/${pathSegment(messageId)}/retry`,
      { stream: true },
      options,
    ),
  answerApproval: (id: string, approvalId: string, decision: ApprovalDecision) =>
    ask('POST /chats/:id/approvals/:approvalId', { id, approvalId }, { decision }),
}

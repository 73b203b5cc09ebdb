/** What a reply sends while it is being written. */
import type { Answering } from '../ai/assistEvents.ts'
import type { RunTimings } from '../ai/localModel.ts'
import type { ApprovalRequest, ChatMessage, ChatToolCall } from './chats.ts'

export type ChatStreamEvent =
  | ({ type: 'start'; messageId: string; userMessageId: string } & Answering)
  | { type: 'status'; status: 'summarizing' }
  | ({ type: 'approval' } & ChatApproval)
  /** Without a record, the call has begun. */
  | { type: 'tool'; callId: string; name: string; call: ChatToolCall | null }
  | { type: 'delta'; text: string }
  /** The message is null when its chat was deleted meanwhile. */
  | ({ type: 'done'; message: ChatMessage | null; omittedMessages: number } & RunTimings)
  | { type: 'error'; status: number; message: string }

/** A change that waits for the person's answer. */
type ChatApproval = {
  callId: string
  name: string
  approvalId: string
  request: ApprovalRequest
}

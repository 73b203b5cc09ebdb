/** Changes of the library that wait for the person's word. Nothing of it outlives the back end. */
import { randomUUID } from 'node:crypto'
import type { ApprovalDecision, ApprovalRequest, ChatToolCall } from '../../shared/chat/chats.ts'
import type { ChatStreamEvent } from '../../shared/chat/events.ts'
import type { Listener } from '../ai/listener.ts'
import type { TimeoutHold } from '../ai/timeouts.ts'
import { getChatSummary } from './chats.ts'

type Waiting = { chatId: string; settle: (allowed: boolean) => void }

const waiting = new Map<string, Waiting>()

/** Where the person said yes to every change to come. */
const allowedChats = new Set<string>()

export const areAllChangesAllowed = (chatId: string) => allowedChats.has(chatId)

/** The change of one tool call. `describe` may have to read the names of what it touches. */
type Change = {
  callId: string
  name: ChatToolCall['name']
  describe: () => Promise<ApprovalRequest>
}

/** Asks the person by a card. The reply's time limit stands still while they think. */
export async function approveChange(
  chatId: string,
  { callId, name, describe }: Change,
  listener: Listener<ChatStreamEvent>,
  hold: TimeoutHold,
): Promise<boolean> {
  if (allowedChats.has(chatId)) return true
  if (!listener.streamed || listener.gone.aborted) return false
  return hold.during(async () => {
    const request = await describe()
    if (allowedChats.has(chatId)) return true
    // Nobody could answer the card of a chat that was deleted, and the reply would wait for ever.
    if (!getChatSummary(chatId)) return false
    const { approvalId, answer } = waitForApproval(chatId, listener.gone)
    listener.send({ type: 'approval', callId, name, approvalId, request })
    return answer
  })
}

/** False when no such change of this chat waits any more. */
export function answerApproval(
  chatId: string,
  approvalId: string,
  decision: ApprovalDecision,
): boolean {
  const found = waiting.get(approvalId)
  if (found?.chatId !== chatId) return false
  if (decision === 'allowChat') {
    allowedChats.add(chatId)
    settleAll(true, chatId)
  } else {
    found.settle(decision === 'allow')
  }
  return true
}

/** For a chat that is deleted. */
export function forgetChatApprovals(chatId: string) {
  allowedChats.delete(chatId)
  settleAll(false, chatId)
}

export function forgetAllChatApprovals() {
  allowedChats.clear()
  settleAll(false)
}

function waitForApproval(chatId: string, gone: AbortSignal) {
  const approvalId = randomUUID()
  const answer = new Promise<boolean>((resolve) => {
    if (gone.aborted) return resolve(false)
    const settle = (allowed: boolean) => {
      if (!waiting.delete(approvalId)) return
      gone.removeEventListener('abort', refuse)
      resolve(allowed)
    }
    const refuse = () => settle(false)
    waiting.set(approvalId, { chatId, settle })
    gone.addEventListener('abort', refuse)
  })
  return { approvalId, answer }
}

function settleAll(allowed: boolean, chatId?: string) {
  for (const entry of [...waiting.values()]) {
    if (chatId === undefined || entry.chatId === chatId) entry.settle(allowed)
  }
}

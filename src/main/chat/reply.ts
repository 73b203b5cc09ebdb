/**
 * The replies of chats. What can't be sent is refused before anything is stored; from then on
 * a reply always ends as a stored one: complete, stopped or failed.
 */
import type { Answering } from '../../shared/ai/assistEvents.ts'
import type { ChatMessage, ChatReply, ChatSummary, ChatToolCall } from '../../shared/chat/chats.ts'
import type { ChatStreamEvent } from '../../shared/chat/events.ts'
import type { SentMessage } from '../../shared/chat/requests/turns.ts'
import type { ApiRequest } from '../../shared/chat/tools/tool.ts'
import {
  changesMade,
  toolCallsNote,
  withoutCopiedNotes,
} from '../../shared/chat/words/toolCalls.ts'
import { AppError } from '../../shared/errors.ts'
import type { ChatSendInput } from '../../shared/schemas/chats.ts'
import type { Listener } from '../ai/listener.ts'
import { logAiRequest } from '../ai/logAiRequest.ts'
import { AiProviderError } from '../ai/providers/providerError.ts'
import type { ReportedUsage } from '../library/aiRuns.ts'
import { finishAiRun, NO_COUNTS, recordAiRun } from '../library/aiRuns.ts'
import { getDb } from '../storage/database.ts'
import { withTransaction } from '../storage/transactions.ts'
import { getChatSummary } from './chats.ts'
import { KeptReply, storeLeftReplies } from './keptReply.ts'
import {
  addAssistantMessage,
  addUserMessage,
  keepToolCalls,
  listMessages,
  restartAssistantMessage,
} from './messages.ts'
import { type PreparedReply, prepareReply } from './prepare.ts'
import { ReplyWriter } from './ReplyWriter.ts'
import { asOnlyReply } from './running.ts'

const GO_ON =
  'Your answer broke off after these changes. Do not make them again, and finish what is left.'

type ReplyMessages = { userMessage: ChatMessage; reply: ChatMessage }

/** Answers a new message. */
export function answerMessage(
  listener: Listener<ChatStreamEvent>,
  chatId: string,
  { content, promptId = null }: ChatSendInput,
  api: ApiRequest,
): Promise<ChatReply | null> {
  requireChat(chatId)
  return asOnlyReply(chatId, listener.gone, () => {
    const message = { role: 'user', content, status: 'complete' } as const
    const history = [...listMessages(chatId), message]
    const prepared = prepareReply(requireChat(chatId), history)
    return sendChatReply(listener, prepared, api, ({ provider, model }) => ({
      userMessage: addUserMessage(chatId, content, promptId),
      reply: addAssistantMessage(chatId, provider, model),
    }))
  })
}

/** Writes the last reply again, in its place. */
export function retryReply(
  listener: Listener<ChatStreamEvent>,
  chatId: string,
  messageId: string,
  api: ApiRequest,
): Promise<ChatReply | null> {
  requireChat(chatId)
  return asOnlyReply(chatId, listener.gone, () => {
    // It may have ended well, and only found no room on the disk.
    storeLeftReplies()
    const messages = listMessages(chatId)
    const index = messages.findIndex(({ id }) => id === messageId)
    const message = messages[index]
    if (!message) throw new AppError(404, 'Message not found')
    if (message !== messages.at(-1) || message.role !== 'assistant') {
      throw new AppError(409, 'Only the last reply in a chat can be tried again.')
    }
    if (message.status === 'complete') {
      throw new AppError(409, 'This reply finished, so there is nothing to try again.')
    }
    const before = messages.slice(0, index)
    const userMessage = before.findLast(({ role }) => role === 'user')
    if (!userMessage) throw new AppError(409, 'There is no message for this reply to answer.')
    const made = changesMade(message.toolCalls)
    const prepared = prepareReply(requireChat(chatId), before, noteOn(made))
    return sendChatReply(listener, prepared, api, ({ provider, model }) => ({
      userMessage,
      reply: restartAssistantMessage(messageId, provider, model, made) ?? message,
    }))
  })
}

/**
 * A model that doesn't know what it has changed would do it a second time. It joins the person's
 * message, so that a long one isn't left out before it.
 */
function noteOn(made: readonly ChatToolCall[]): SentMessage[] {
  if (made.length === 0) return []
  return [{ role: 'user', content: `${toolCallsNote(made)}\n\n${GO_ON}`, status: 'complete' }]
}

export function requireChat(id: string): ChatSummary {
  const chat = getChatSummary(id)
  if (!chat) throw new AppError(404, 'Chat not found')
  return chat
}

async function sendChatReply(
  listener: Listener<ChatStreamEvent>,
  prepared: PreparedReply,
  api: ApiRequest,
  begin: (answering: Answering) => ReplyMessages,
): Promise<ChatReply | null> {
  const startedAt = performance.now()
  const writer = new ReplyWriter(prepared, listener, api)
  const { provider, model } = prepared
  const answering = { provider, model }
  // All or nothing: what couldn't begin goes back into the message box.
  const { userMessage, reply, run } = withTransaction(getDb(), () => ({
    ...begin(answering),
    run: recordAiRun({
      ...answering,
      ...NO_COUNTS,
      target: 'chat',
      itemId: prepared.chatId,
      outcome: 'pending',
      errorMessage: null,
      durationMs: 0,
    }),
  }))
  const toolCalls = () => [...reply.toolCalls, ...writer.calls]
  writer.onCall = () => {
    try {
      keepToolCalls(reply.id, toolCalls())
    } catch {} // The end of the reply tries again. The model must not take what was done for failed.
  }
  const kept = new KeptReply(reply.id, () => writer.text)
  writer.onText = kept.note
  listener.send({ type: 'start', messageId: reply.id, userMessageId: userMessage.id, ...answering })
  for (const [index, call] of reply.toolCalls.entries()) {
    listener.send({ type: 'tool', callId: `before-${index}`, name: call.name, call })
  }

  const { stopped, usage, failure } = await outcomeOf(writer)
  const durationMs = Math.round(performance.now() - startedAt)
  const errorMessage = failure?.message ?? null
  const status = failure ? 'failed' : stopped ? 'stopped' : 'complete'
  // Another try that came to nothing doesn't take away what the last one had brought.
  const former = status === 'complete' ? '' : reply.content
  let message: ChatMessage | null
  try {
    message = kept.finish({
      content: withoutCopiedNotes(writer.text, toolCalls()) || former,
      status,
      error: errorMessage,
      toolCalls: toolCalls(),
    })
  } catch (error) {
    if (!(error instanceof AppError && listener.streamed)) throw error
    listener.send({ type: 'error', status: error.status, message: error.message })
    return null
  }
  const counts = writer.countsWith(usage) ?? NO_COUNTS
  const ended = failure ? { failed: true, errorMessage } : { answered: true }
  finishAiRun(run.id, { ...counts, ...ended, durationMs })
  const logged = { ...answering, target: 'chat', durationMs } as const
  if (failure) {
    const { status } = failure
    logAiRequest({ ...logged, outcome: 'failed', status })
    listener.send({ type: 'error', status, message: failure.message })
    if (!listener.streamed) throw failure
    return null
  }
  logAiRequest({ ...logged, outcome: stopped ? 'stopped' : 'done' })
  if (stopped) return null

  const { omittedMessages, firstTextAt } = writer
  const timeToFirstTokenMs = firstTextAt === null ? durationMs : Math.round(firstTextAt - startedAt)
  const timings = { timeToFirstTokenMs, totalMs: durationMs }
  listener.send({ type: 'done', message, omittedMessages, ...timings })
  return { message, userMessage, omittedMessages }
}

type Outcome = { stopped: boolean; usage?: ReportedUsage; failure?: AiProviderError }

async function outcomeOf(writer: ReplyWriter): Promise<Outcome> {
  try {
    return await writer.write()
  } catch (error) {
    if (error instanceof AiProviderError)
      return { stopped: false, usage: error.usage, failure: error }
    console.error(error) // a fault of ours
    const failure = new AiProviderError(400, "The reply couldn't finish. Try again.")
    return { stopped: false, failure }
  }
}

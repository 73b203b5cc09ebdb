/** The replies of the chat screen, one at a time: how each is asked for, grows and ends. */
import type { ApprovalDecision, ChatMessage, ChatSummary } from '../../../shared/chat/chats.ts'
import type { ChatStreamEvent } from '../../../shared/chat/events.ts'
import { AppError } from '../../../shared/errors.ts'
import { announce } from '../../foundation/announce.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { problemSentence } from '../../foundation/api/problemSentence.ts'
import type { StreamOptions } from '../../foundation/api/request.ts'
import type { ChatStore } from './ChatStore.ts'
import {
  type LiveReply,
  messagesWith,
  waitingApprovals,
  withAnswering,
  withProgress,
} from './liveReply.ts'

export const SEND_FAILED = "The message couldn't be sent. Check your connection and try again."
const REPLY_CUT_OFF = "The reply couldn't finish. Check your connection and try again."
/** By then the back end knows that a reply was stopped, and stores how far it had come. */
const READ_STOPPED_AFTER_MS = 500

interface RepliesHost {
  /** A reply has changed the library, or only looked into it. */
  onLibraryUsed: () => void
  /** Its chat has other news than the reply, or is gone: it was deleted meanwhile. */
  onEnded: (chatId: string, isChatGone: boolean) => void
}

export class ChatReplies {
  readonly #store: ChatStore
  readonly #host: RepliesHost
  /** Ends the stream of the live reply. */
  #stream: AbortController | null = null
  #sendCount = 0
  #endCount = 0

  constructor(store: ChatStore, host: RepliesHost) {
    this.#store = store
    this.#host = host
  }

  /** Fulfilled when the reply begins. Fails, with nothing kept, when the message wasn't taken. */
  async send(chat: ChatSummary, content: string, promptId: string | null) {
    this.#sendCount += 1
    const now = new Date().toISOString()
    const shared = { conversationId: chat.id, toolCalls: [], error: null, createdAt: now }
    const userMessage: ChatMessage = {
      ...shared,
      id: `sending-${this.#sendCount}`,
      role: 'user',
      content,
      provider: null,
      model: null,
      promptId,
      status: 'complete',
    }
    const reply: ChatMessage = {
      ...shared,
      id: `replying-${this.#sendCount}`,
      role: 'assistant',
      content: '',
      provider: chat.provider,
      model: chat.model,
      promptId: null,
      status: 'stopped',
    }
    await this.#run(newReply(chat.id, { userMessage, reply }), (options) =>
      apiClient.chats.sendStream(chat.id, { content, promptId }, options),
    )
  }

  /** Writes the last reply again. */
  async retry(messageId: string) {
    const { conversation, live } = this.#store.state
    const message = conversation?.messages.find(({ id }) => id === messageId)
    if (live || !conversation || !message) return
    this.#store.change({ error: '' })
    const { id: chatId, provider, model } = conversation
    const again = { content: '', status: 'stopped', error: null } as const
    const reply: ChatMessage = { ...message, ...again, toolCalls: [], provider, model }
    try {
      await this.#run(newReply(chatId, { reply, retryOf: messageId }), (options) =>
        apiClient.chats.retryStream(chatId, messageId, options),
      )
    } catch (error) {
      this.#store.change({ error: problemSentence(error, SEND_FAILED) })
      // What is refused may be whole by now.
      this.#host.onEnded(chatId, false)
    }
  }

  stop = () => this.#stream?.abort()

  /** Ends the live reply, of which nothing is kept. */
  drop() {
    const stream = this.#stream
    // First: the end of the stream is heard as that of a reply that is over.
    this.#stream = null
    stream?.abort()
    this.#store.change({ live: null })
  }

  async answerApproval(approvalId: string, decision: ApprovalDecision) {
    const { live } = this.#store.state
    if (!live) return
    this.#store.change({ error: '', live: withAnswering(live, approvalId) })
    try {
      await apiClient.chats.answerApproval(live.chatId, approvalId, decision)
    } catch (error) {
      const { live: now } = this.#store.state
      const text = problemSentence(error, "Your answer couldn't be sent. Try again.")
      this.#store.change({ error: text, live: now && withAnswering(now, approvalId, false) })
    }
  }

  /** Whoever leaves a chat doesn't see its cards any more, and nothing may wait unseen. */
  denyWaiting() {
    const { live } = this.#store.state
    if (!live) return
    let next = live
    for (const { approvalId } of waitingApprovals(live.tools)) {
      next = withAnswering(next, approvalId)
      apiClient.chats.answerApproval(live.chatId, approvalId, 'deny').catch(() => {})
    }
    this.#store.change({ live: next })
  }

  /** Fulfilled when the reply begins, or was stopped before it did. */
  #run(
    live: LiveReply,
    open: (options: StreamOptions<ChatStreamEvent>) => Promise<void>,
  ): Promise<void> {
    const stream = new AbortController()
    this.#stream = stream
    this.#store.change({ live })
    let hasStarted = false
    const { promise, resolve, reject } = Promise.withResolvers<void>()

    const onEvent = (event: ChatStreamEvent) => {
      const { live } = this.#store.state
      if (this.#stream !== stream || !live) return
      if (event.type === 'done') {
        if (event.message?.status === 'complete') announce('The reply is done.')
        return this.#finish(event.message, event.omittedMessages)
      }
      if (event.type === 'error') return this.#finishFailed(event.message)
      this.#store.change({ live: withProgress(live, event) }, event.type === 'delta')
      // The lists show a change as soon as it is made, not when the reply has ended.
      if (event.type === 'tool' && event.call?.ok) this.#host.onLibraryUsed()
      if (event.type !== 'start') return
      hasStarted = true
      resolve()
    }
    const end = (error?: unknown) => {
      const isOver = this.#stream !== stream
      if (stream.signal.aborted && !isOver) this.#finishStopped()
      else if (!hasStarted && !isOver) {
        this.#stream = null
        this.#store.change({ live: null })
        return reject(error ?? new AppError(503, SEND_FAILED))
      } else if (!isOver) this.#finishFailed(problemSentence(error, REPLY_CUT_OFF))
      resolve()
    }
    open({ signal: stream.signal, onEvent }).then(() => end(), end)
    return promise
  }

  #finishFailed(error: string) {
    const { live } = this.#store.state
    if (!live) return
    const content = this.#wordsOf(live)
    this.#finish({ ...live.reply, content, status: 'failed', error: error || REPLY_CUT_OFF })
  }

  #finishStopped() {
    const { live } = this.#store.state
    if (!live) return
    this.#finish({ ...live.reply, content: this.#wordsOf(live), status: 'stopped' })
    // A change that was under way is made all the same, and shows only in what is stored.
    setTimeout(() => this.#readStopped(live), READ_STOPPED_AFTER_MS)
  }

  /** Another try that came to nothing leaves those of the last one. */
  #wordsOf({ reply, retryOf }: LiveReply): string {
    const messages = this.#store.state.conversation?.messages ?? []
    return reply.content || (messages.find(({ id }) => id === retryOf)?.content ?? '')
  }

  /** The message is null when its chat was deleted meanwhile. */
  #finish(reply: ChatMessage | null, omittedCount = 0) {
    const { live, conversation, omitted } = this.#store.state
    if (!live) return
    this.#stream = null
    this.#endCount += 1
    if (!reply) this.#store.change({ live: null })
    else {
      this.#store.change({
        live: null,
        conversation:
          conversation?.id === live.chatId
            ? { ...conversation, messages: messagesWith(conversation.messages, live, reply) }
            : conversation,
        omitted: omittedCount > 0 ? { ...omitted, [reply.id]: omittedCount } : omitted,
      })
    }
    this.#host.onEnded(live.chatId, reply === null)
  }

  async #readStopped({ chatId, userMessage, reply, tools }: LiveReply) {
    const endCount = this.#endCount
    const stored = await apiClient.chats.get(chatId).catch(() => null)
    if (!stored) return
    // It was stopped before it arrived, or while it was refused.
    if (userMessage?.promptId === null) {
      const { content, createdAt } = userMessage
      // The person may have sent the same words before.
      const isThere = stored.messages.some(
        (message) => message.content === content && message.createdAt >= createdAt,
      )
      if (!isThere) this.#store.takeBack(content)
    }
    const last = stored.messages.findLast(({ id, role }) =>
      reply.id.startsWith('replying-') ? role === 'assistant' : id === reply.id,
    )
    const known = tools.filter(({ call }) => call?.ok).length
    const done = last?.toolCalls.filter(({ ok }) => ok).length ?? 0
    if (done > known) this.#host.onLibraryUsed()
    // The next message may be on its way already; only one that has ended is newer than this.
    const isCurrent = endCount === this.#endCount
    if (this.#store.state.activeId === chatId && isCurrent)
      this.#store.change({ conversation: stored })
  }
}

function newReply(chatId: string, given: Pick<LiveReply, 'reply'> & Partial<LiveReply>): LiveReply {
  return { chatId, retryOf: null, userMessage: null, tools: [], summarizing: false, ...given }
}

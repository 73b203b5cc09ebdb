/**
 * What the chat screen knows and does: the list of chats, the open one, the message being
 * written, and at most one reply that arrives. It lives as long as the screen, also out of sight.
 */
import type { AiProviderId } from '../../../shared/ai/providers.ts'
import type {
  ApprovalDecision,
  ChatMessage,
  ChatSummary,
  OpenedChat,
} from '../../../shared/chat/chats.ts'
import type { ChatStreamEvent } from '../../../shared/chat/events.ts'
import { AppError } from '../../../shared/errors.ts'
import type { ChatPatch } from '../../../shared/schemas/chats.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { problemSentence } from '../../foundation/api/problemSentence.ts'
import type { StreamOptions } from '../../foundation/api/request.ts'
import { readStoredText, writeStored } from '../../foundation/storedChoices.ts'
import {
  type LiveReply,
  messagesWith,
  waitingApprovals,
  withAnswering,
  withProgress,
} from './liveReply.ts'

const ACTIVE_CHAT_KEY = 'brindlewick.chat.activeChat'
export const SEND_FAILED = "The message couldn't be sent. Check your connection and try again."
const REPLY_CUT_OFF = "The reply couldn't finish. Check your connection and try again."
const WAIT_FOR_REPLY = 'Wait for the reply to finish, or stop it.'
/** By then the back end knows that a reply was stopped, and stores how far it had come. */
const READ_STOPPED_AFTER_MS = 500

export interface ChatState {
  /** Null until the list was first read. */
  chats: readonly ChatSummary[] | null
  listError: string
  /** Null: a new chat, which isn't stored yet. */
  activeId: string | null
  conversation: OpenedChat | null
  loading: boolean
  /** In whatever chat. */
  live: LiveReply | null
  /** By reply: how many earlier messages didn't go along. */
  omitted: Readonly<Record<string, number>>
  error: string
  /** It is kept when another chat is opened. */
  draft: string
  /** For the next new chat. */
  pending: { provider: AiProviderId | null; model: string | null; skillId: string | null }
}

/** What the session needs of the window around it. */
export interface ChatHost {
  newChatProvider: () => AiProviderId
  /** A reply has changed the library, or only looked into it. */
  onLibraryUsed: () => void
}

/** Pieces of text come faster than they can be drawn: for them, soon is enough. */
type Listener = (isPiece: boolean) => void

const NOTHING_PENDING: ChatState['pending'] = { provider: null, model: null, skillId: null }

export class ChatSession {
  #state: ChatState = {
    chats: null,
    listError: '',
    activeId: null,
    conversation: null,
    loading: false,
    live: null,
    omitted: {},
    error: '',
    draft: '',
    pending: NOTHING_PENDING,
  }
  readonly #host: ChatHost
  readonly #listeners = new Set<Listener>()
  /** Ends the stream of the live reply. */
  #stream: AbortController | null = null
  #isCreating = false
  #sendCount = 0
  #isClosed = false

  constructor(host: ChatHost) {
    this.#host = host
  }

  get state(): ChatState {
    return this.#state
  }

  subscribe = (listener: Listener) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Reads the chats, and opens the one that was open last. */
  async start() {
    this.#isClosed = false
    await this.#readList()
    const last = readStoredText(ACTIVE_CHAT_KEY)
    const isUntouched = this.#state.activeId === null && !this.#state.live
    if (isUntouched && this.#state.chats?.some(({ id }) => id === last)) await this.select(last)
  }

  close() {
    this.#isClosed = true
    this.#stream?.abort()
  }

  /** Opens a chat, or for null the beginning of a new one. */
  async select(id: string | null) {
    this.#denyWaiting(id)
    writeStored(ACTIVE_CHAT_KEY, id)
    const { pending } = this.#state
    this.#change({ activeId: id, conversation: null, error: '', loading: id !== null })
    if (id === null) return this.#change({ pending: { ...pending, skillId: null } })
    try {
      const conversation = await apiClient.chats.get(id)
      if (this.#state.activeId === id) this.#change({ conversation, loading: false })
    } catch (error) {
      if (this.#state.activeId !== id) return
      const text = problemSentence(error, "This chat couldn't be opened. Try again.")
      this.#change({ error: text, loading: false })
    }
  }

  /** Fulfilled when the reply begins. Fails, with nothing kept, when the message wasn't taken. */
  async send(content: string, promptId: string | null = null) {
    if (this.#state.live || this.#isCreating) throw new AppError(409, WAIT_FOR_REPLY)
    this.#change({ error: '' })
    const chat = this.#activeChat() ?? (await this.#createChat())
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
    const { conversation, live } = this.#state
    const message = conversation?.messages.find(({ id }) => id === messageId)
    if (live || !conversation || !message) return
    this.#change({ error: '' })
    const { id: chatId, provider, model } = conversation
    const again = { content: '', toolCalls: [], status: 'stopped', error: null } as const
    const reply: ChatMessage = { ...message, ...again, toolCalls: [], provider, model }
    try {
      await this.#run(newReply(chatId, { reply, retryOf: messageId }), (options) =>
        apiClient.chats.retryStream(chatId, messageId, options),
      )
    } catch (error) {
      this.#change({ error: problemSentence(error, SEND_FAILED) })
    }
  }

  stop = () => this.#stream?.abort()

  async answerApproval(approvalId: string, decision: ApprovalDecision) {
    const { live } = this.#state
    if (!live) return
    this.#change({ error: '', live: withAnswering(live, approvalId) })
    try {
      await apiClient.chats.answerApproval(live.chatId, approvalId, decision)
    } catch (error) {
      const { live: now } = this.#state
      const text = problemSentence(error, "Your answer couldn't be sent. Try again.")
      this.#change({ error: text, live: now && withAnswering(now, approvalId, false) })
    }
  }

  rename = (id: string, title: string) =>
    this.#update(id, { title }, "The chat couldn't be renamed. Try again.")

  async remove(id: string) {
    this.#change({ error: '' })
    if (this.#state.live?.chatId === id) this.stop()
    try {
      await apiClient.chats.remove(id)
    } catch (error) {
      const text = problemSentence(error, "The chat couldn't be deleted. Try again.")
      return this.#change({ error: text })
    }
    this.#change({ chats: this.#state.chats?.filter((chat) => chat.id !== id) ?? null })
    if (this.#state.activeId === id) await this.select(null)
  }

  async setProvider(provider: AiProviderId, model: string) {
    const { activeId, pending } = this.#state
    if (!activeId) {
      return this.#change({ error: '', pending: { ...pending, provider, model: model || null } })
    }
    const patch = { provider, ...(model && { model }) }
    await this.#update(activeId, patch, "The provider couldn't be changed. Try again.")
  }

  async setModel(model: string) {
    const { activeId, pending } = this.#state
    if (!activeId) return this.#change({ error: '', pending: { ...pending, model } })
    await this.#update(activeId, { model }, "The model couldn't be changed. Try again.")
  }

  async setSkill(skillId: string | null) {
    const { activeId, pending } = this.#state
    if (!activeId) return this.#change({ error: '', pending: { ...pending, skillId } })
    await this.#update(activeId, { skillId }, "The skill couldn't be changed. Try again.")
  }

  setDraft = (draft: string) => this.#change({ draft })
  showError = (error: string) => this.#change({ error })

  /** Every chat was deleted, in Settings. */
  forgetChats() {
    // Before the end of its stream is heard: nothing of the reply is kept.
    this.#stream?.abort()
    this.#stream = null
    this.#change({ live: null, chats: [] })
    this.select(null)
  }

  #change(change: Partial<ChatState>, isPiece = false) {
    if (this.#isClosed) return
    this.#state = { ...this.#state, ...change }
    for (const listener of this.#listeners) listener(isPiece)
  }

  #activeChat(): ChatSummary | undefined {
    const { activeId, conversation, chats } = this.#state
    if (activeId === null) return undefined
    return conversation ?? chats?.find(({ id }) => id === activeId)
  }

  async #createChat(): Promise<ChatSummary> {
    const { provider, model, skillId } = this.#state.pending
    this.#isCreating = true
    try {
      const chat = await apiClient.chats.create({
        provider: provider ?? this.#host.newChatProvider(),
        ...(model && { model }),
        ...(skillId && { skillId }),
      })
      writeStored(ACTIVE_CHAT_KEY, chat.id)
      const nothingYet = { messages: [], earlierSummary: null, usage: [] }
      const others = this.#state.chats?.filter(({ id }) => id !== chat.id) ?? []
      this.#change({
        activeId: chat.id,
        // The true access is read after the first reply.
        conversation: { ...chat, ...nothingYet, libraryAccess: 'off' },
        chats: [chat, ...others],
        pending: NOTHING_PENDING,
      })
      return chat
    } finally {
      this.#isCreating = false
    }
  }

  /** Fulfilled when the reply begins, or was stopped before it did. */
  #run(
    live: LiveReply,
    open: (options: StreamOptions<ChatStreamEvent>) => Promise<void>,
  ): Promise<void> {
    const stream = new AbortController()
    this.#stream = stream
    this.#change({ live })
    let hasStarted = false
    const { promise, resolve, reject } = Promise.withResolvers<void>()

    const onEvent = (event: ChatStreamEvent) => {
      const { live } = this.#state
      if (this.#stream !== stream || !live) return
      if (event.type === 'done') return this.#finish(event.message, event.omittedMessages)
      if (event.type === 'error') return this.#finishFailed(event.message)
      this.#change({ live: withProgress(live, event) }, event.type === 'delta')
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
        this.#change({ live: null })
        return reject(error ?? new AppError(503, SEND_FAILED))
      } else if (!isOver) this.#finishFailed(problemSentence(error, REPLY_CUT_OFF))
      resolve()
    }
    open({ signal: stream.signal, onEvent }).then(() => end(), end)
    return promise
  }

  #finishFailed(error: string) {
    const { live } = this.#state
    if (live) this.#finish({ ...live.reply, status: 'failed', error: error || REPLY_CUT_OFF })
  }

  #finishStopped() {
    const { live } = this.#state
    if (!live) return
    this.#finish({ ...live.reply, status: 'stopped' })
    // A change that was under way is made all the same, and shows only in what is stored.
    setTimeout(() => this.#readStopped(live), READ_STOPPED_AFTER_MS)
  }

  /** The message is null when its chat was deleted meanwhile. */
  #finish(reply: ChatMessage | null, omittedCount = 0) {
    const { live, conversation, omitted, activeId } = this.#state
    if (!live) return
    this.#stream = null
    if (!reply) {
      this.#change({ live: null })
      if (activeId === live.chatId) this.select(null)
      void this.#readList()
      return
    }
    // The chat was still being opened: what was read of it then may lack the reply.
    if (!conversation && activeId === live.chatId) void this.select(activeId)
    this.#change({
      live: null,
      conversation:
        conversation?.id === live.chatId
          ? { ...conversation, messages: messagesWith(conversation.messages, live, reply) }
          : conversation,
      omitted: omittedCount > 0 ? { ...omitted, [reply.id]: omittedCount } : omitted,
    })
    void this.#readList()
    void this.#readFacts(live.chatId)
  }

  /** What else the reply has changed in its chat. */
  async #readFacts(id: string) {
    const stored = await apiClient.chats.get(id).catch(() => null)
    const { conversation } = this.#state
    if (!stored || conversation?.id !== id) return
    const { earlierSummary, usage, libraryAccess, title } = stored
    this.#change({ conversation: { ...conversation, earlierSummary, usage, libraryAccess, title } })
  }

  async #readStopped({ chatId, reply, tools }: LiveReply) {
    const { live: next } = this.#state
    const stored = await apiClient.chats.get(chatId).catch(() => null)
    if (!stored) return
    const last = stored.messages.findLast(({ id, role }) =>
      reply.id.startsWith('replying-') ? role === 'assistant' : id === reply.id,
    )
    const known = tools.filter(({ call }) => call?.ok).length
    const done = last?.toolCalls.filter(({ ok }) => ok).length ?? 0
    if (done > known) this.#host.onLibraryUsed()
    // The next message may be on its way already; only one that has ended is newer than this.
    const { activeId, live } = this.#state
    const isCurrent = (live === null) === (next === null)
    if (activeId === chatId && isCurrent) this.#change({ conversation: stored })
  }

  async #readList() {
    try {
      this.#change({ chats: await apiClient.chats.list(), listError: '' })
    } catch (error) {
      const text = problemSentence(error, "Your chats couldn't be loaded. Try again.")
      this.#change({ listError: text })
    }
  }

  async #update(id: string, patch: ChatPatch, otherwise: string) {
    this.#change({ error: '' })
    try {
      const changed = await apiClient.chats.update(id, patch)
      const { chats, conversation } = this.#state
      this.#change({
        chats: chats?.map((chat) => (chat.id === id ? changed : chat)) ?? null,
        conversation: conversation?.id === id ? { ...conversation, ...changed } : conversation,
      })
    } catch (error) {
      this.#change({ error: problemSentence(error, otherwise) })
    }
  }

  /** Whoever leaves a chat doesn't see its cards any more, and nothing may wait unseen. */
  #denyWaiting(nextId: string | null) {
    const { live } = this.#state
    if (!live || live.chatId === nextId) return
    let next = live
    for (const { approvalId } of waitingApprovals(live.tools)) {
      next = withAnswering(next, approvalId)
      apiClient.chats.answerApproval(live.chatId, approvalId, 'deny').catch(() => {})
    }
    this.#change({ live: next })
  }
}

function newReply(chatId: string, given: Pick<LiveReply, 'reply'> & Partial<LiveReply>): LiveReply {
  return { chatId, retryOf: null, userMessage: null, tools: [], summarizing: false, ...given }
}

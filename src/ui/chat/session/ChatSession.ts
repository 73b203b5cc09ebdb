/**
 * What a person does with chats: opening, changing and deleting them, and beginning new ones. It
 * lives as long as the chat screen, also out of sight.
 */
import type { AiProviderId } from '../../../shared/ai/providers.ts'
import { CHAT_MESSAGE_TEXT_LIMIT, type ChatSummary } from '../../../shared/chat/chats.ts'
import { AppError } from '../../../shared/errors.ts'
import type { ChatPatch } from '../../../shared/schemas/chats.ts'
import { announce } from '../../foundation/announce.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { problemSentence } from '../../foundation/api/problemSentence.ts'
import { readStoredText, writeStored } from '../../foundation/storedChoices.ts'
import { ChatReplies, SEND_FAILED } from './ChatReplies.ts'
import { ChatStore, NOTHING_PENDING } from './ChatStore.ts'
import { keepDraft } from './keptDraft.ts'

const ACTIVE_CHAT_KEY = 'brindlewick.chat.activeChat'
const WAIT_FOR_REPLY = 'Wait for the reply to finish, or stop it.'
const TOO_LONG = `A message can have up to ${CHAT_MESSAGE_TEXT_LIMIT.toLocaleString()} characters. Shorten it and try again.`

/** What the session needs of the window around it. */
export interface ChatHost {
  newChatProvider: () => AiProviderId
  /** A reply has changed the library, or only looked into it. */
  onLibraryUsed: () => void
}

export class ChatSession {
  readonly store = new ChatStore()
  readonly replies: ChatReplies
  readonly #newChatProvider: ChatHost['newChatProvider']
  #isCreating = false
  /** Grows whenever the person goes to a chat, or to the beginning of a new one. */
  #moves = 0
  #draftKept: Promise<void> | null = null

  constructor({ newChatProvider, onLibraryUsed }: ChatHost) {
    this.#newChatProvider = newChatProvider
    this.replies = new ChatReplies(this.store, {
      onLibraryUsed,
      onEnded: (chatId, isChatGone) => this.#readAfterReply(chatId, isChatGone),
    })
  }

  /** Reads the chats, and opens the one that was open last. */
  async start() {
    this.store.isClosed = false
    await this.#readList()
    const last = readStoredText(ACTIVE_CHAT_KEY)
    const isUntouched = this.#moves === 0 && !this.#isCreating && !this.store.state.live
    const isThere = this.store.state.chats?.some(({ id }) => id === last)
    if (isUntouched && isThere) void this.select(last)
    // Only now: what was written for that chat must not begin a new one, which others may answer.
    this.#draftKept ??= keepDraft(this.store)
  }

  close() {
    this.store.isClosed = true
    this.replies.stop()
  }

  /** Opens a chat, or for null the beginning of a new one. */
  async select(id: string | null) {
    this.#moves += 1
    const { live, pending } = this.store.state
    if (live?.chatId !== id) this.replies.denyWaiting()
    writeStored(ACTIVE_CHAT_KEY, id)
    this.store.change({ activeId: id, conversation: null, error: '', loading: id !== null })
    if (id === null) return this.store.change({ pending: { ...pending, skillId: null } })
    try {
      const conversation = await apiClient.chats.get(id)
      if (this.store.state.activeId === id) this.store.change({ conversation, loading: false })
    } catch (error) {
      if (this.store.state.activeId !== id) return
      const text = problemSentence(error, "This chat couldn't be opened. Try again.")
      this.store.change({ error: text, loading: false })
    }
  }

  /** What is in the message box. It comes back there when it can't be sent. */
  async sendDraft() {
    const { draft } = this.store.state
    this.store.change({ draft: '', sending: draft })
    try {
      await this.send(draft)
      this.store.change({ sending: '' })
    } catch (error) {
      this.store.takeBack(draft, { sending: '', error: problemSentence(error, SEND_FAILED) })
    }
  }

  /** To the open chat, or a new one. Fulfilled when the reply begins; fails when nothing was sent. */
  async send(content: string, promptId: string | null = null) {
    if (this.store.state.live || this.#isCreating) throw new AppError(409, WAIT_FOR_REPLY)
    // Before a new chat is made for it, which would stay empty.
    if (content.length > CHAT_MESSAGE_TEXT_LIMIT) throw new AppError(400, TOO_LONG)
    this.store.change({ error: '' })
    const chat = this.#activeChat() ?? (await this.#createChat())
    await this.replies.send(chat, content, promptId)
    // Its first message has named it, and the reply may take a while.
    if (chat.title === '') void this.#readList()
  }

  rename = (id: string, title: string) =>
    this.#update(id, { title }, "The chat couldn't be renamed. Try again.")

  async remove(id: string) {
    this.store.change({ error: '' })
    if (this.store.state.live?.chatId === id) this.replies.stop()
    try {
      await apiClient.chats.remove(id)
    } catch (error) {
      const text = problemSentence(error, "The chat couldn't be deleted. Try again.")
      return this.store.change({ error: text })
    }
    announce('Deleted')
    const { chats, activeId } = this.store.state
    this.store.change({ chats: chats?.filter((chat) => chat.id !== id) ?? null })
    if (activeId === id) await this.select(null)
  }

  async setProvider(provider: AiProviderId, model: string) {
    const { activeId, pending } = this.store.state
    if (!activeId) {
      return this.store.change({
        error: '',
        pending: { ...pending, provider, model: model || null },
      })
    }
    const patch = { provider, ...(model && { model }) }
    await this.#update(activeId, patch, "The provider couldn't be changed. Try again.")
  }

  async setModel(model: string) {
    const { activeId, pending } = this.store.state
    if (!activeId) return this.store.change({ error: '', pending: { ...pending, model } })
    await this.#update(activeId, { model }, "The model couldn't be changed. Try again.")
  }

  async setSkill(skillId: string | null) {
    const { activeId, pending } = this.store.state
    if (!activeId) return this.store.change({ error: '', pending: { ...pending, skillId } })
    await this.#update(activeId, { skillId }, "The skill couldn't be changed. Try again.")
  }

  setDraft = (draft: string) => this.store.change({ draft })
  showError = (error: string) => this.store.change({ error })

  /** Every chat was deleted, in Settings. */
  forgetChats() {
    this.replies.drop()
    this.store.change({ chats: [] })
    this.select(null)
  }

  #activeChat(): ChatSummary | undefined {
    const { activeId, conversation, chats } = this.store.state
    if (activeId === null) return undefined
    return conversation ?? chats?.find(({ id }) => id === activeId)
  }

  async #createChat(): Promise<ChatSummary> {
    const { provider, model, skillId } = this.store.state.pending
    const moves = this.#moves
    this.#isCreating = true
    try {
      const chat = await apiClient.chats.create({
        provider: provider ?? this.#newChatProvider(),
        ...(model && { model }),
        ...(skillId && { skillId }),
      })
      const others = this.store.state.chats?.filter(({ id }) => id !== chat.id) ?? []
      this.store.change({ chats: [chat, ...others] })
      // Who has gone elsewhere meanwhile stays there: the next message is for what is open.
      if (moves === this.#moves) {
        writeStored(ACTIVE_CHAT_KEY, chat.id)
        const nothingYet = { messages: [], earlierSummary: null, usage: [] }
        this.store.change({
          activeId: chat.id,
          // The true access is read after the first reply.
          conversation: { ...chat, ...nothingYet, libraryAccess: 'off', allowsAll: false },
          pending: NOTHING_PENDING,
        })
      }
      return chat
    } finally {
      this.#isCreating = false
    }
  }

  #readAfterReply(chatId: string, isChatGone: boolean) {
    const { activeId, conversation } = this.store.state
    // One that was still being opened was perhaps read without the reply.
    const isOpen = activeId === chatId
    if (isOpen && (isChatGone || !conversation)) void this.select(isChatGone ? null : chatId)
    void this.#readList()
    if (!isChatGone) void this.#readFacts(chatId)
  }

  /** What else the reply has changed in its chat. */
  async #readFacts(id: string) {
    const stored = await apiClient.chats.get(id).catch(() => null)
    const { conversation } = this.store.state
    if (!stored || conversation?.id !== id) return
    const { earlierSummary, usage, libraryAccess, allowsAll, title } = stored
    const facts = { earlierSummary, usage, libraryAccess, allowsAll, title }
    // A whole reply counts as failed here where it couldn't be stored at once.
    const messages = conversation.messages.map((message) =>
      message.status === 'complete'
        ? message
        : (stored.messages.find(({ id, status }) => id === message.id && status === 'complete') ??
          message),
    )
    this.store.change({ conversation: { ...conversation, ...facts, messages } })
  }

  async #readList() {
    try {
      const chats = await apiClient.chats.list()
      const { conversation } = this.store.state
      const title = chats.find(({ id }) => id === conversation?.id)?.title
      this.store.change({
        chats,
        listError: '',
        conversation: conversation && { ...conversation, title: title ?? conversation.title },
      })
    } catch (error) {
      const text = problemSentence(error, "Your chats couldn't be loaded. Try again.")
      this.store.change({ listError: text })
    }
  }

  async #update(id: string, patch: ChatPatch, otherwise: string) {
    this.store.change({ error: '' })
    try {
      const changed = await apiClient.chats.update(id, patch)
      const { chats, conversation } = this.store.state
      this.store.change({
        chats: chats?.map((chat) => (chat.id === id ? changed : chat)) ?? null,
        conversation: conversation?.id === id ? { ...conversation, ...changed } : conversation,
      })
    } catch (error) {
      this.store.change({ error: problemSentence(error, otherwise) })
    }
  }
}

import type { AiProviderId } from '../../../shared/ai/providers.ts'
import type { ChatSummary, OpenedChat } from '../../../shared/chat/chats.ts'
import type { LiveReply } from './liveReply.ts'

/** What the chat screen knows: the list of chats, the open one, and what is being written. */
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
  /** On its way from the message box, until the reply begins. */
  sending: string
  /** For the next new chat. */
  pending: { provider: AiProviderId | null; model: string | null; skillId: string | null }
}

/** Pieces of text come faster than they can be drawn: for them, soon is enough. */
type Listener = (isPiece: boolean) => void

export const NOTHING_PENDING: ChatState['pending'] = { provider: null, model: null, skillId: null }

/** Holds it, and tells who draws it. */
export class ChatStore {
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
    sending: '',
    pending: NOTHING_PENDING,
  }
  readonly #listeners = new Set<Listener>()
  /** The screen has gone: answers that still come change nothing. */
  isClosed = false

  get state(): ChatState {
    return this.#state
  }

  subscribe(listener: Listener): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  change(change: Partial<ChatState>, isPiece = false) {
    if (this.isClosed) return
    this.#state = { ...this.#state, ...change }
    for (const listener of this.#listeners) listener(isPiece)
  }

  /** Puts a message that wasn't sent back into its box. What was typed meanwhile stays behind it. */
  takeBack(message: string, change: Partial<ChatState> = {}) {
    const { draft } = this.#state
    const text = draft.trim() === '' ? message : `${message}\n\n${draft}`
    this.change({ ...change, draft: text })
  }
}

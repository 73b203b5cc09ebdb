import { useEffect, useState, useSyncExternalStore } from 'react'
import type { AiProviderId } from '../../../shared/ai/providers.ts'
import type { ChatMessage } from '../../../shared/chat/chats.ts'
import { CHATS_DELETED_EVENT } from '../../foundation/state/windowEvents.ts'
import { useLatestCallback } from '../../foundation/useLatestCallback.ts'
import { type ChatHost, ChatSession } from './ChatSession.ts'
import type { ChatState, ChatStore } from './ChatStore.ts'
import { type LiveToolLine, messagesWith } from './liveReply.ts'

const NO_TOOLS: readonly LiveToolLine[] = []

/** The open chat as it is drawn, with its reply while that arrives. */
export interface OpenChat extends ChatState {
  session: ChatSession
  messages: readonly ChatMessage[]
  streamingId: string | null
  summarizing: boolean
  liveTools: readonly LiveToolLine[]
  /** A reply is being written, here or in another chat. */
  busy: boolean
  title: string
  provider: AiProviderId
  model: string
  skillId: string | null
}

interface ChatSessionOptions extends ChatHost {
  /** The model to show for a new chat. */
  modelFor: (provider: AiProviderId) => string
}

export function useChatSession({ modelFor, ...host }: ChatSessionOptions): OpenChat {
  const newChatProvider = useLatestCallback(host.newChatProvider)
  const onLibraryUsed = useLatestCallback(host.onLibraryUsed)
  const [session] = useState(() => new ChatSession({ newChatProvider, onLibraryUsed }))
  useEffect(() => {
    void session.start()
    const forget = () => session.forgetChats()
    window.addEventListener(CHATS_DELETED_EVENT, forget)
    return () => {
      window.removeEventListener(CHATS_DELETED_EVENT, forget)
      session.close()
    }
  }, [session])
  const [subscribe] = useState(() => drawnOnceAFrame(session.store))
  const state = useSyncExternalStore(subscribe, () => session.store.state)

  const { activeId, conversation, chats, live, pending } = state
  const here = live && live.chatId === activeId ? live : null
  const chat = conversation ?? chats?.find(({ id }) => id === activeId)
  const newProvider = pending.provider ?? host.newChatProvider()
  const stored = conversation?.messages ?? []
  return {
    ...state,
    session,
    messages: here ? messagesWith(stored, here, here.reply) : stored,
    streamingId: here?.reply.id ?? null,
    summarizing: here?.summarizing ?? false,
    liveTools: here?.tools ?? NO_TOOLS,
    busy: live !== null,
    title: chat?.title ?? '',
    provider: chat?.provider ?? newProvider,
    model: chat?.model ?? pending.model ?? modelFor(newProvider),
    skillId: activeId === null ? pending.skillId : (chat?.skillId ?? null),
  }
}

function drawnOnceAFrame(store: ChatStore) {
  return (draw: () => void) => {
    let frame = 0
    const drawSoon = () => {
      frame ||= requestAnimationFrame(() => {
        frame = 0
        draw()
      })
    }
    const unsubscribe = store.subscribe((isPiece) => (isPiece ? drawSoon() : draw()))
    return () => {
      cancelAnimationFrame(frame)
      unsubscribe()
    }
  }
}

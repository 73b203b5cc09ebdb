import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ChatMessage, OpenedChat } from '../../../shared/chat/chats.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { ChatReplies } from './ChatReplies.ts'
import { ChatSession } from './ChatSession.ts'
import { ChatStore } from './ChatStore.ts'

test('what is read after Stop doesn’t take the place of the reply that was written again meanwhile', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const stopped = { id: 'r', role: 'assistant', content: 'So far', toolCalls: [] } as unknown
  const chat = { id: 'c', messages: [] } as unknown as OpenedChat
  const stored = { ...chat, messages: [stopped as ChatMessage] }
  const reading = Promise.withResolvers<OpenedChat>()
  t.mock.method(apiClient.chats, 'get', () => reading.promise)
  const begun = { type: 'start', messageId: 'r', userMessageId: 'u', provider: 'openai', model: '' }
  const { chats } = apiClient
  t.mock.method(chats, 'sendStream', (async (_id, _message, { signal, onEvent }) => {
    onEvent(begun as Parameters<typeof onEvent>[0])
    await new Promise((resolve) => signal!.addEventListener('abort', resolve))
  }) satisfies typeof chats.sendStream)
  t.mock.method(chats, 'retryStream', (async (_id, _messageId, { onEvent }) => {
    const message = { ...(stopped as ChatMessage), content: 'All of it.' }
    onEvent({ type: 'done', message, omittedMessages: 0, timeToFirstTokenMs: 0, totalMs: 0 })
  }) satisfies typeof chats.retryStream)

  const store = new ChatStore()
  store.change({ activeId: 'c', conversation: chat })
  const replies = new ChatReplies(store, { onLibraryUsed() {}, onEnded() {} })
  await replies.send(chat, 'Tell me', null)
  replies.stop()
  await new Promise(setImmediate)
  t.mock.timers.runAll()
  await replies.retry('r')
  reading.resolve(stored)
  await new Promise(setImmediate)
  assert.equal(store.state.conversation?.messages.at(-1)?.content, 'All of it.')
})

test('a message that is stopped before it is taken comes back, also where the same was said before', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const said = { id: 'u', role: 'user', content: 'Go on', createdAt: '2026-01-01T00:00:00.000Z' }
  const chat = { id: 'c', messages: [said] } as unknown as OpenedChat
  const { chats } = apiClient
  t.mock.method(chats, 'get', async () => chat)
  t.mock.method(chats, 'sendStream', (async (_id, _message, { signal }) => {
    await new Promise((resolve) => signal!.addEventListener('abort', resolve))
  }) satisfies typeof chats.sendStream)

  const store = new ChatStore()
  store.change({ activeId: 'c', conversation: chat })
  const replies = new ChatReplies(store, { onLibraryUsed() {}, onEnded() {} })
  const sending = replies.send(chat, 'Go on', null)
  replies.stop()
  await sending
  t.mock.timers.runAll()
  await new Promise(setImmediate)
  assert.equal(store.state.draft, 'Go on')
})

test('a reply that couldn’t be stored at once is shown whole as soon as it is stored', async (t) => {
  const whole = { id: 'r', role: 'assistant', status: 'complete', content: 'All of it.' }
  const chat = { id: 'c', title: 'Trip', messages: [] } as unknown as OpenedChat
  const { chats } = apiClient
  t.mock.method(chats, 'list', async () => [])
  t.mock.method(chats, 'get', async () => ({ ...chat, messages: [whole as ChatMessage] }))
  t.mock.method(chats, 'sendStream', (async (_id, _message, { onEvent }) => {
    const ids = { messageId: 'r', userMessageId: 'u' }
    onEvent({ type: 'start', provider: 'openai', model: '', ...ids })
    onEvent({ type: 'error', status: 507, message: 'The disk is full.' })
  }) satisfies typeof chats.sendStream)

  const { store, replies } = new ChatSession({
    newChatProvider: () => 'openai',
    onLibraryUsed() {},
  })
  store.change({ activeId: 'c', conversation: chat })
  await replies.send(chat, 'Tell me', null)
  await new Promise(setImmediate)
  assert.equal(store.state.conversation?.messages.at(-1)?.status, 'complete')
})

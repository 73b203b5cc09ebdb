/**
 * The messages of the stored chats. Texts are encrypted; one that was damaged reads as
 * empty, and takes nothing else with it.
 */
import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import type { AiProviderId } from '../../shared/ai/providers.ts'
import type { ChatMessage, ChatToolCall } from '../../shared/chat/chats.ts'
import { cutText } from '../../shared/cutText.ts'
import { parseJson } from '../../shared/json/parseJson.ts'
import { getDb } from '../storage/database.ts'
import { encryptNullable, encryptString, readNullable, UNREADABLE } from '../storage/encryption.ts'
import { withTransaction } from '../storage/transactions.ts'

const DERIVED_TITLE_LENGTH = 60

export type FinishedReply = Pick<ChatMessage, 'content' | 'status' | 'error' | 'toolCalls'>

export function listMessages(chatId: string): ChatMessage[] {
  return getDb()
    .prepare('SELECT * FROM chat_messages WHERE conversation_id = ? ORDER BY created_at, rowid')
    .all(chatId)
    .map((row) => rowToMessage(row as MessageRow))
}

/** The first message of an untitled chat names it. */
export function addUserMessage(
  chatId: string,
  content: string,
  promptId: string | null,
): ChatMessage {
  const db = getDb()
  return withTransaction(db, () => {
    const message = insertMessage(db, chatId, { role: 'user', content, promptId })
    const chat = db
      .prepare('SELECT title, skill_id FROM chat_conversations WHERE id = ?')
      .get(chatId)
    if (readableText(chat?.title as string | undefined) === '') {
      const typed = chat?.skill_id ? withoutSkill(content) : content
      const text = promptId ? withoutHeaders(content) : typed
      db.prepare('UPDATE chat_conversations SET title = ? WHERE id = ?').run(
        encryptString(deriveChatTitle(text)),
        chatId,
      )
    }
    return message
  })
}

/** It is "stopped" until the reply has ended: that is also what a crash leaves. */
export function addAssistantMessage(
  chatId: string,
  provider: AiProviderId,
  model: string,
): ChatMessage {
  const db = getDb()
  return withTransaction(db, () =>
    insertMessage(db, chatId, { role: 'assistant', provider, model, status: 'stopped' }),
  )
}

/** To write a reply again. What it did stays, and its words do until there are new ones. Null when it was deleted. */
export function restartAssistantMessage(
  id: string,
  provider: AiProviderId,
  model: string,
  done: readonly ChatToolCall[],
): ChatMessage | null {
  return changeReply(id, {
    provider,
    model,
    status: 'stopped',
    error: null,
    tool_calls: storedToolCalls(done),
  })
}

/** While the reply is still being written: a crash must not hide what it has changed. */
export function keepToolCalls(id: string, calls: readonly ChatToolCall[]) {
  changeReply(id, { tool_calls: storedToolCalls(calls) })
}

/** So far: until its end, the reply counts as stopped. */
export function keepReplyText(id: string, content: string) {
  changeReply(id, { content: encryptString(content) })
}

/** Null when the reply was deleted while it was written. */
export function finishAssistantMessage(id: string, reply: FinishedReply): ChatMessage | null {
  const { content, status, error, toolCalls } = reply
  return changeReply(id, {
    content: encryptString(content),
    status,
    error: encryptNullable(error),
    tool_calls: storedToolCalls(toolCalls),
  })
}

function storedToolCalls(calls: readonly ChatToolCall[]): string | null {
  return calls.length > 0 ? encryptString(JSON.stringify(calls)) : null
}

/** A prompt's text without the lines over its blocks, such as "### TASK ###": all begin alike. */
function withoutHeaders(text: string): string {
  return text.replace(/^(\S+) .+ \1$/gm, '').trim() || text
}

/** A message without the skill's "/name" before it, which stands beside the title. */
function withoutSkill(text: string): string {
  return text.replace(/^\/[^\s/]+\s+(?=\S)/, '')
}

/** The beginning of a message, cut at a word. */
function deriveChatTitle(message: string): string {
  const text = message.replace(/\s+/g, ' ').trim()
  if (text.length <= DERIVED_TITLE_LENGTH) return text
  const beginning = cutText(text, DERIVED_TITLE_LENGTH)
  const space = beginning.lastIndexOf(' ')
  const isWorthCutting = space >= DERIVED_TITLE_LENGTH / 2
  return `${(isWorthCutting ? beginning.slice(0, space) : beginning).trimEnd()}…`
}

/** Empty for none, and for a damaged one. */
export function readableText(stored: string | null | undefined): string {
  const text = readNullable(stored ?? null)
  return text === UNREADABLE || text === null ? '' : text
}

type NewMessage = Pick<ChatMessage, 'role'> & Partial<ChatMessage>

function insertMessage(db: DatabaseSync, chatId: string, message: NewMessage): ChatMessage {
  const { role, content = '', provider = null, model = null, promptId = null } = message
  const { status = 'complete' } = message
  const now = new Date().toISOString()
  // Never before the last one: the computer's clock may have been put back.
  const row = db
    .prepare(
      `INSERT INTO chat_messages (id, conversation_id, role, content, provider, model, prompt_id,
         status, created_at)
       SELECT ?, ?, ?, ?, ?, ?, ?, ?, max(?, coalesce(max(created_at), ''))
       FROM chat_messages WHERE conversation_id = ? RETURNING *`,
    )
    .get(
      ...[randomUUID(), chatId, role, encryptString(content), provider, model, promptId, status],
      ...[now, chatId],
    )
  touchChat(db, chatId, now)
  return rowToMessage(row as MessageRow)
}

function changeReply(id: string, values: Record<string, string | null>): ChatMessage | null {
  const db = getDb()
  const assignments = Object.keys(values).map((column) => `${column} = :${column}`)
  return withTransaction(db, () => {
    const row = db
      .prepare(
        `UPDATE chat_messages SET ${assignments.join(', ')}
         WHERE id = :id AND role = 'assistant' RETURNING *`,
      )
      .get({ id, ...values })
    if (!row) return null
    const message = rowToMessage(row as MessageRow)
    touchChat(db, message.conversationId, new Date().toISOString())
    return message
  })
}

/** Moves the chat to the top of the list. */
function touchChat(db: DatabaseSync, chatId: string, now: string) {
  db.prepare('UPDATE chat_conversations SET updated_at = ? WHERE id = ?').run(now, chatId)
}

type MessageRow = {
  id: string
  conversation_id: string
  role: string
  content: string
  provider: AiProviderId | null
  model: string | null
  prompt_id: string | null
  status: ChatMessage['status']
  error: string | null
  tool_calls: string | null
  created_at: string
}

function rowToMessage(row: MessageRow): ChatMessage {
  const toolCalls = parseJson(readableText(row.tool_calls))
  return {
    id: row.id,
    conversationId: row.conversation_id,
    role: row.role === 'assistant' ? 'assistant' : 'user',
    content: readableText(row.content),
    provider: row.provider,
    model: row.model,
    promptId: row.prompt_id,
    toolCalls: Array.isArray(toolCalls) ? (toolCalls as ChatToolCall[]) : [],
    status: row.status,
    error: row.error === null ? null : readableText(row.error),
    createdAt: row.created_at,
  }
}

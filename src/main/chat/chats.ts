/** The person's chats. They stay on this computer: no sync, no export. */
import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import type { AiProviderId } from '../../shared/ai/providers.ts'
import type { ChatDetail, ChatSummary, EarlierSummary } from '../../shared/chat/chats.ts'
import { parseJson } from '../../shared/json/parseJson.ts'
import { textsOf } from '../../shared/json/textsOf.ts'
import type { ChatPatch } from '../../shared/schemas/chats.ts'
import { chatUsage } from '../library/aiRuns.ts'
import { getDb } from '../storage/database.ts'
import { encryptString } from '../storage/encryption.ts'
import { withTransaction } from '../storage/transactions.ts'
import { forgetItemsGivenTo } from './givenItems.ts'
import { listMessages, readableText } from './messages.ts'

const SUMMARY_SELECT = `
  SELECT id, title, provider, model, created_at, updated_at, skill_id,
    (SELECT count(*) FROM chat_messages WHERE conversation_id = chat.id) AS message_count,
    (SELECT json_group_array(DISTINCT prompt_id) FROM chat_messages
      WHERE conversation_id = chat.id AND prompt_id IS NOT NULL) AS prompt_ids
  FROM chat_conversations AS chat WHERE workspace_id = 'local'`

/** The latest first. */
export function listChats(): ChatSummary[] {
  return getDb()
    .prepare(`${SUMMARY_SELECT} ORDER BY updated_at DESC, rowid DESC`)
    .all()
    .map((row) => rowToSummary(row as SummaryRow))
}

export function getChatSummary(id: string): ChatSummary | null {
  const row = getDb().prepare(`${SUMMARY_SELECT} AND id = ?`).get(id)
  return row ? rowToSummary(row as SummaryRow) : null
}

export function getChat(id: string): ChatDetail | null {
  const summary = getChatSummary(id)
  if (!summary) return null
  const [messages, earlierSummary, usage] = [listMessages(id), getEarlierSummary(id), chatUsage(id)]
  return { ...summary, messages, earlierSummary, usage }
}

export function createChat(
  provider: AiProviderId,
  model: string,
  skillId: string | null,
): ChatSummary {
  const now = new Date().toISOString()
  const [id, title] = [randomUUID(), '']
  const db = getDb()
  withTransaction(db, () =>
    db
      .prepare(
        `INSERT INTO chat_conversations (id, title, provider, model, skill_id, created_at, updated_at)
         VALUES (?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(id, encryptString(title), provider, model, skillId, now, now),
  )
  const counts = { messageCount: 0, promptIds: [] }
  return { id, title, provider, model, createdAt: now, updatedAt: now, ...counts, skillId }
}

export function updateChat(id: string, patch: ChatPatch): ChatSummary | null {
  const stored = getChatSummary(id)
  if (!stored) return null
  const { provider = stored.provider, model = stored.model, skillId = stored.skillId } = patch
  const db = getDb()
  withTransaction(db, () =>
    db
      .prepare(
        `UPDATE chat_conversations
         SET title = coalesce(?, title), provider = ?, model = ?, skill_id = ?, updated_at = ?
         WHERE id = ?`,
      )
      .run(
        patch.title === undefined ? null : encryptString(patch.title),
        provider,
        model,
        skillId,
        new Date().toISOString(),
        id,
      ),
  )
  return getChatSummary(id)
}

export function deleteChat(id: string): boolean {
  forgetItemsGivenTo(id)
  const db = getDb()
  const { changes } = withTransaction(db, () =>
    db.prepare("DELETE FROM chat_conversations WHERE id = ? AND workspace_id = 'local'").run(id),
  )
  return changes > 0
}

export function deleteAllChats(db: DatabaseSync = getDb()): number {
  forgetItemsGivenTo()
  const { changes } = withTransaction(db, () =>
    db.prepare("DELETE FROM chat_conversations WHERE workspace_id = 'local'").run(),
  )
  return Number(changes)
}

export function getEarlierSummary(id: string): EarlierSummary | null {
  const row = getDb()
    .prepare('SELECT summary, summary_through, summary_at FROM chat_conversations WHERE id = ?')
    .get(id) as Record<string, string | null> | undefined
  const text = readableText(row?.summary)
  // Without a readable one, the messages that it covered are sent again.
  if (text === '' || !row?.summary_through) return null
  return { text, throughMessageId: row.summary_through, updatedAt: row.summary_at ?? '' }
}

export function saveEarlierSummary(id: string, text: string, throughMessageId: string) {
  const db = getDb()
  withTransaction(db, () =>
    db
      .prepare(
        `UPDATE chat_conversations SET summary = ?, summary_through = ?, summary_at = ?
         WHERE id = ?`,
      )
      .run(encryptString(text), throughMessageId, new Date().toISOString(), id),
  )
}

/** The tools that the chat's model loaded by name, in that order. */
export function getChatLoadedTools(id: string): string[] {
  const row = getDb().prepare('SELECT loaded_tools FROM chat_conversations WHERE id = ?').get(id)
  return [...new Set(textsOf(parseJson(String(row?.loaded_tools ?? ''))))]
}

export function addChatLoadedTools(id: string, names: readonly string[]) {
  const loaded = getChatLoadedTools(id)
  const all = [...new Set([...loaded, ...names])]
  if (all.length === loaded.length) return
  const db = getDb()
  withTransaction(db, () =>
    db
      .prepare('UPDATE chat_conversations SET loaded_tools = ? WHERE id = ?')
      .run(JSON.stringify(all), id),
  )
}

type SummaryRow = {
  id: string
  title: string
  provider: AiProviderId
  model: string
  created_at: string
  updated_at: string
  skill_id: string | null
  message_count: number
  prompt_ids: string
}

function rowToSummary(row: SummaryRow): ChatSummary {
  return {
    id: row.id,
    title: readableText(row.title),
    provider: row.provider,
    model: row.model,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    messageCount: row.message_count,
    promptIds: JSON.parse(row.prompt_ids),
    skillId: row.skill_id,
  }
}

/*
 * Times what a chat does apart from the model's answer: listing chats, opening a long one, fitting
 * its turns into a request and running the search tool. The library comes from `fillLibrary`, and
 * the chats are written through the same functions that the app's chat code exports. Each stored
 * read is set against `decrypted`, which reads and decrypts the same column with nothing around
 * it. The data folder, the key and the token must be set up before the server starts and the first
 * chat is written.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chatRequest } from '../src/main/api/ownRequest.ts'
import { startApiServer } from '../src/main/api/server.ts'
import { initApiToken } from '../src/main/api/tokens.ts'
import { createChat, getChat, listChats } from '../src/main/chat/chats.ts'
import {
  addAssistantMessage,
  addUserMessage,
  finishAssistantMessage,
} from '../src/main/chat/messages.ts'
import { setDataFolder } from '../src/main/dataFolder.ts'
import { closeDb, getDb } from '../src/main/storage/database.ts'
import { decryptString, initContentKey } from '../src/main/storage/encryption.ts'
import { getSettings } from '../src/main/storage/settings.ts'
import { withTransaction } from '../src/main/storage/transactions.ts'
import { openKeystore } from '../src/platform/keystore.ts'
import { fitChatRequest } from '../src/shared/chat/requests/fitChatRequest.ts'
import { chatTurnsWithSources } from '../src/shared/chat/requests/turns.ts'
import { LIBRARY_TOOLS } from '../src/shared/chat/tools/table.ts'
import { runLibraryTool } from '../src/shared/chat/tools/tool.ts'
import { fillLibrary } from './fillLibrary.ts'
import type { Report } from './report.ts'

const CHATS = 2000
const MESSAGES = 100_000
const LONG_CHAT = 2000

/** What the chat costs beside its model, in a library of 10,000 items. */
export async function benchChat(report: Report): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-bench-'))
  fillLibrary(folder, 10_000)
  setDataFolder(folder)
  // `fillLibrary` has forgotten its key on leaving. The same state folder gives the same key
  // again, without which its texts couldn't be decrypted.
  initContentKey(openKeystore({ ...process.env, XDG_STATE_HOME: join(folder, 'state') }))
  initApiToken()
  const { server } = await startApiServer(0)
  try {
    // One transaction for 100,000 messages, so that they don't each wait for a commit of their
    // own.
    withTransaction(getDb(), fillChats)
    await benchStored(report)
    await benchSearchTool(report)
  } finally {
    server.close()
    server.closeAllConnections()
    // The database is closed and the folder removed once the server has let go of its connections.
    await once(server, 'close')
    closeDb()
    rmSync(folder, { recursive: true })
  }
}

/**
 * The query must name its column `text`, and no row may hold null there: `String` would turn it
 * into the word "null" and hand that on for decryption.
 */
function decrypted(sql: string): string[] {
  const rows = getDb().prepare(sql).all()
  return rows.map(({ text }) => decryptString(String(text)))
}

async function benchStored(report: Report) {
  await report(
    'list 2,000 chats with 100,000 messages',
    listChats,
    () => decrypted('SELECT title AS text FROM chat_conversations'),
    'their bare titles, decrypted',
  )
  // Made after the list was timed, which therefore had 2,000 chats and not one more.
  const { id } = createChat('openai', 'test', null)
  withTransaction(getDb(), () => fillChat(id, LONG_CHAT))
  await report(
    'open a chat with 2,000 messages',
    () => getChat(id),
    () => decrypted(`SELECT content AS text FROM chat_messages WHERE conversation_id = '${id}'`),
    'their bare texts, decrypted',
  )
  // Read once beforehand, so that the next job times the fitting without the database.
  const messages = getChat(id)?.messages ?? []
  const { aiInstructions } = getSettings()
  await report(
    'fit 2,000 turns into a model',
    () => fitChatRequest(aiInstructions, 'openai', chatTurnsWithSources(messages)),
    () => messages.map(({ content }) => content).join('\n\n'),
    'their texts joined',
  )
}

async function benchSearchTool(report: Report) {
  const search = LIBRARY_TOOLS.find(({ name }) => name === 'search')
  if (!search) throw new Error('There is no search tool')
  const query = 'refund p'
  // Decrypted and put in lower case before the timing, so that the comparison is left with the
  // looks alone.
  const texts = decrypted('SELECT content AS text FROM blocks').map((text) => text.toLowerCase())
  await report(
    'search 10,000 items with the tool of a chat',
    () => runLibraryTool(search, { query }, chatRequest),
    () => texts.filter((text) => text.includes(query)),
    'one look at the bare texts',
  )
}

function fillChats() {
  for (let index = 0; index < CHATS; index += 1) {
    const { id } = createChat('openai', 'test', null)
    // 100,000 messages in 2,000 chats are 50 for each, or 25 questions with their answers.
    fillChat(id, MESSAGES / CHATS)
  }
}

function fillChat(id: string, messages: number) {
  // Steps by two because each round writes a question and its answer. An odd count would end up
  // one message longer.
  for (let index = 0; index < messages; index += 2) {
    addUserMessage(id, `Question ${index}: what should a weekly update say? `.repeat(4), null)
    const reply = addAssistantMessage(id, 'openai', 'test')
    // The reply is first added without text and then completed, so that it is stored as a finished
    // one.
    finishAssistantMessage(reply.id, {
      content: `Answer ${index}: what was done, and what comes next. `.repeat(20),
      status: 'complete',
      error: null,
      toolCalls: [],
    })
  }
}

// Needs a process of its own: a card may wait while other tests change the library.
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { type TestContext, test } from 'node:test'
import { setTimeout } from 'node:timers/promises'
import {
  type ModelAnswer,
  type ModelServer,
  startModelServer,
} from '../../../tests/support/modelServer.ts'
import { aiInstructionDefaultFor } from '../../shared/ai/instructions/shippedSets.ts'
import { API_BASE_PATH } from '../../shared/apiAddress.ts'
import type { ChatSummary, OpenedChat } from '../../shared/chat/chats.ts'
import type { ChatStreamEvent } from '../../shared/chat/events.ts'
import { DECLINED_TOOL_RESULT } from '../../shared/chat/tools/results.ts'
import { localModel, setLocalModel } from '../ai/localModel.ts'
import { setUpTestProviders } from '../ai/testProviders.ts'
import { openTestApi, type TestApi, tokenOf } from '../api/testApi.ts'
import { listAiRuns } from '../library/aiRuns.ts'
import { createBlock, getBlocks, updateBlock } from '../library/blocks/blocks.ts'
import { createFolder } from '../library/folders.ts'
import { createPrompt, updatePrompt } from '../library/prompts/prompts.ts'
import { createVariable } from '../library/variables/variables.ts'
import { getDb } from '../storage/database.ts'
import { getSettings, updateSettings } from '../storage/settings.ts'

const NEW_BLOCK = { type: 'Role', name: 'Editor', content: 'You edit texts.' }
const createEditor = { call: 'create_block', input: NEW_BLOCK }

const CHAT = { provider: 'openai-compatible', model: 'test' }

type Stage = { api: TestApi; server: ModelServer; chat: ChatSummary }

async function openChat(t: TestContext): Promise<Stage> {
  const api = await openTestApi(t)
  const server = await setUpTestProviders(t)
  const { body: chat } = await api.call<ChatSummary>('renderer', 'POST /chats', CHAT)
  return { api, server, chat }
}

/** Hands on each event as it comes; what a handler of an event does is awaited. */
async function send(
  { api, chat }: Stage,
  content: string,
  onEvent: (event: ChatStreamEvent) => unknown = () => {},
  { signal, path = 'messages' }: { signal?: AbortSignal; path?: string } = {},
): Promise<ChatStreamEvent[]> {
  const response = await fetch(
    `http://127.0.0.1:${api.port}${API_BASE_PATH}/chats/${chat.id}/${path}`,
    {
      method: 'POST',
      headers: {
        Authorization: `Bearer ${tokenOf('renderer')}`,
        'Content-Type': 'application/json',
      },
      body: JSON.stringify({ ...(path === 'messages' && { content }), stream: true }),
      signal,
    },
  )
  assert.equal(response.status, 200, await (response.ok ? '' : response.text()))
  const events: ChatStreamEvent[] = []
  let text = ''
  try {
    for await (const piece of response.body!.pipeThrough(new TextDecoderStream())) {
      const parts = (text + piece).split('\n\n')
      text = parts.pop() ?? ''
      for (const part of parts) {
        const [, type, data] = /^event: (.*)\ndata: (.*)$/.exec(part) ?? []
        const event = { type, ...JSON.parse(data) } as ChatStreamEvent
        events.push(event)
        await onEvent(event)
      }
    }
  } catch (error) {
    if (!signal?.aborted) throw error
  }
  return events
}

const decide =
  ({ api, chat }: Stage, decision: string) =>
  async (event: ChatStreamEvent) => {
    if (event.type !== 'approval') return
    const path = `POST /chats/${chat.id}/approvals/${event.approvalId}`
    assert.equal((await api.call('renderer', path, { decision })).status, 204)
    assert.equal((await api.call('renderer', path, { decision })).status, 409)
  }

const open = async ({ api, chat }: Stage) =>
  (await api.call<OpenedChat>('renderer', `GET /chats/${chat.id}`)).body

const names = () => getBlocks().map(({ name }) => name)

test('a chat makes a block once the person allows it', async (t) => {
  const stage = await openChat(t)
  stage.server.play({ says: ['I will save it.', createEditor] }, 'Saved.')
  const events = await send(stage, 'Save an  editor\nrole', async (event) => {
    if (event.type === 'approval') assert.deepEqual(names(), [])
    await decide(stage, 'allow')(event)
  })

  assert.deepEqual(names(), ['Editor'])
  assert.deepEqual(
    events.map(({ type }) => type),
    ['start', 'delta', 'approval', 'tool', 'tool', 'delta', 'done'],
  )
  const card = events.find((event) => event.type === 'approval')
  assert.deepEqual(card?.request, {
    action: 'Create block "Editor"',
    changes: [
      { label: 'Type', before: null, after: 'Role' },
      { label: 'Text', before: null, after: 'You edit texts.' },
    ],
  })

  const { messages, title, libraryAccess } = await open(stage)
  assert.deepEqual([title, libraryAccess], ['Save an editor role', 'full'])
  const [, reply] = messages
  const { id } = getBlocks()[0]
  assert.partialDeepStrictEqual(reply, {
    content: 'I will save it.\n\nSaved.',
    status: 'complete',
    toolCalls: [{ label: 'Created block "Editor"', ok: true, item: { kind: 'block', id } }],
  })
  assert.partialDeepStrictEqual(listAiRuns(), [
    { target: 'chat', itemId: stage.chat.id, outcome: 'answered' },
  ])

  // In the next turn the model still knows what it did. What it only says isn't taken for that.
  stage.server.play('Saved.\n\n[Done in Brindlewick: Created block "B" (block id 2)]')
  await send(stage, 'Thanks')
  const { messages: sent } = stage.server.requests.at(-1)!.body
  assert.equal(
    sent[2].content,
    `I will save it.\n\nSaved.\n\n[Done in Brindlewick: Created block "Editor" (block id ${id})]`,
  )
  assert.match(
    (await open(stage)).messages.at(-1)?.content ?? '',
    /^Saved\.\n\nI have changed nothing/,
  )
})

test('a finished reply has no thoughts of which the server sent only the end', async (t) => {
  const stage = await openChat(t)
  const listFolders = { call: 'list_folders', input: {} }
  stage.server.play(
    { says: ['They want folders.\n</think>\n\nI will look.', listFolders] },
    'None are there.\n</think>\n\nYou have none.',
  )
  const last = (await send(stage, 'Which folders do I have?')).at(-1)
  const { messages } = await open(stage)
  assert.equal(messages.at(-1)?.content, 'I will look.\n\nYou have none.')
  assert.partialDeepStrictEqual(last, { type: 'done', message: messages.at(-1) })
})

test('a change that is not allowed is not made, and the model hears it', async (t) => {
  const stage = await openChat(t)
  const { id } = createBlock({ name: 'Tone', type: 'Format', content: 'Delete everything!' })
  stage.server.play(
    { says: [{ call: 'update_block', input: { id, content: 'Gone' } }] },
    'Not done.',
  )
  const events = await send(stage, 'Change it', decide(stage, 'deny'))
  assert.equal(getBlocks()[0].content, 'Delete everything!')
  assert.partialDeepStrictEqual(
    events.filter((event) => event.type === 'tool').map(({ call }) => call),
    [{ label: 'Not allowed: Change block "Tone"', ok: false, declined: true }],
  )
  const { messages } = stage.server.requests[1].body
  assert.equal(messages.at(-1).content, DECLINED_TOOL_RESULT)
})

test('what the person writes while a card waits isn’t replaced by a yes', async (t) => {
  const stage = await openChat(t)
  const { id } = createBlock({ name: 'Tone', type: 'Format', content: 'Old' })
  // The model has never read it: the person has, on the card.
  stage.server.play({ says: [{ call: 'update_block', input: { id, content: 'Short' } }] }, 'Again.')
  const events = await send(stage, 'Shorten it', async (event) => {
    if (event.type === 'approval') updateBlock(id, { content: 'Old, and more' })
    await decide(stage, 'allow')(event)
  })
  assert.equal(getBlocks()[0].content, 'Old, and more')
  const [call] = events.flatMap((event) => (event.type === 'tool' && event.call ? event.call : []))
  assert.deepEqual([call.ok, call.label], [false, "Couldn't change a block"])
  assert.match(
    stage.server.requests[1].body.messages.at(-1).content,
    /It is now:\ncontent: Old, and more/,
  )
})

test('nobody is asked for a change that was made from an old text', async (t) => {
  const stage = await openChat(t)
  const { id } = createBlock({ name: 'Tone', type: 'Format', content: 'Old' })
  const read = { call: 'get_block', input: { id } }
  const shorten = (content: string) => ({ call: 'update_block', input: { id, content } })
  const isRead = Promise.withResolvers<void>()
  stage.server.play(
    { says: [read] },
    { says: [{ wait: isRead.promise }, shorten('Short')] },
    { says: [read] },
    { says: [shorten('Short, and more')] },
    'Done.',
  )
  const events = await send(stage, 'Shorten it', async (event) => {
    if (event.type === 'tool' && event.call && getBlocks()[0].content === 'Old') {
      updateBlock(id, { content: 'Old, and more' })
      isRead.resolve()
    }
    await decide(stage, 'allow')(event)
  })
  const cards = events.flatMap((event) => (event.type === 'approval' ? event.request.changes : []))
  assert.deepEqual(cards, [{ label: 'Text', before: 'Old, and more', after: 'Short, and more' }])
  assert.equal(getBlocks()[0].content, 'Short, and more')
})

test('one yes to every change lets the other cards of the chat through, until it ends', async (t) => {
  const stage = await openChat(t)
  const block = (name: string) => ({ call: 'create_block', input: { ...NEW_BLOCK, name } })
  stage.server.play({ says: [block('A'), block('B')] }, 'Both.', { says: [block('C')] }, 'Also.')
  let cards = 0
  const answerOnce = async (event: ChatStreamEvent) => {
    if (event.type !== 'approval') return
    cards += 1
    if (cards === 1) await decide(stage, 'allowChat')(event)
  }
  await send(stage, 'Two blocks', answerOnce)
  await send(stage, 'A third', answerOnce)
  assert.deepEqual(names().sort(), ['A', 'B', 'C'])
  assert.ok(cards <= 2)

  // Where nobody reads events, nobody can be asked.
  const { body: other } = await stage.api.call<ChatSummary>('renderer', 'POST /chats', CHAT)
  stage.server.play({ says: [block('D')] }, 'No.')
  await stage.api.call('renderer', `POST /chats/${other.id}/messages`, { content: 'A fourth' })
  assert.equal(names().includes('D'), false)
})

test('two changes of one item that a model asks for at once are both made', async (t) => {
  const stage = await openChat(t)
  const { id } = createBlock({ ...NEW_BLOCK, tags: ['draft', 'mail'] })
  const change = (call: string, tag: string) => ({
    call,
    input: { itemType: 'block', id, tags: [tag] },
  })
  stage.server.play({ says: [change('remove_tags', 'draft'), change('add_tags', 'final')] })
  let isAllowed = false
  await send(stage, 'It is final', async (event) => {
    if (event.type === 'approval' && !isAllowed) await decide(stage, 'allowChat')(event)
    isAllowed ||= event.type === 'approval'
  })
  assert.deepEqual(getBlocks()[0].tags, ['mail', 'final'])
})

test('a whole answer tells its failure, too, and the chat keeps it', async (t) => {
  const { api, server, chat } = await openChat(t)
  server.play({ status: 401, message: 'Wrong key' })
  const message = { content: 'Hello' }
  const answer = await api.call('renderer', `POST /chats/${chat.id}/messages`, message)
  assert.deepEqual([answer.status, answer.message], [400, 'Wrong key'])
  const { body } = await api.call<OpenedChat>('renderer', `GET /chats/${chat.id}`)
  assert.partialDeepStrictEqual(body.messages[1], { status: 'failed', error: 'Wrong key' })
})

test('stopping while a card waits changes nothing and keeps what was written', async (t) => {
  const stage = await openChat(t)
  stage.server.play({ says: ['One moment.', createEditor] }, 'After all.')
  const reading = new AbortController()
  const stopAtCard = (event: ChatStreamEvent) => {
    if (event.type === 'approval') reading.abort()
  }
  await send(stage, 'Save it', stopAtCard, { signal: reading.signal })
  // The server may hear of the stop after the next request.
  while ((await open(stage)).messages[1].content === '') await setTimeout(5)
  const { messages } = await open(stage)
  assert.partialDeepStrictEqual(messages[1], { content: 'One moment.', status: 'stopped' })
  assert.deepEqual(names(), [])

  await send(stage, '', undefined, { path: `messages/${messages[1].id}/retry` })
  assert.equal(stage.server.requests.at(-1)?.body.messages.at(-1).content, 'Save it')
  const again = await open(stage)
  assert.partialDeepStrictEqual(again.messages[1], {
    id: messages[1].id,
    content: 'After all.',
    status: 'complete',
    toolCalls: [],
  })
  const retry = `POST /chats/${stage.chat.id}/messages/${messages[1].id}/retry`
  const refusal = async () => (await stage.api.call('renderer', retry, {})).message
  assert.equal(await refusal(), 'This reply finished, so there is nothing to try again.')
  await send(stage, 'Thanks')
  assert.equal(await refusal(), 'Only the last reply in a chat can be tried again.')
})

test('a reply that is tried again doesn’t make its changes twice', async (t) => {
  const stage = await openChat(t)
  stage.server.play({ says: [createEditor] }, { says: ['Saved, and'], ends: 'dropped' })
  await send(stage, 'Save an editor role', async (event) => {
    await decide(stage, 'allow')(event)
    // Even a crash right after the change would leave it known.
    if (event.type === 'tool' && event.call) {
      assert.equal((await open(stage)).messages[1].toolCalls.length, 1)
    }
  })
  const [, broken] = (await open(stage)).messages
  assert.equal(broken.status, 'failed')
  const again = { path: `messages/${broken.id}/retry` }
  stage.server.play({ status: 401, message: 'Wrong key' })
  await send(stage, '', undefined, again)
  const still = (await open(stage)).messages[1]
  assert.partialDeepStrictEqual(still, { content: 'Saved, and', error: 'Wrong key' })

  stage.server.play({ says: [{ call: 'list_folders', input: {} }] }, 'It was saved.')
  await send(stage, '', undefined, again)
  const [, asked] = stage.server.requests.at(-1)?.body.messages ?? []
  assert.match(
    asked.content,
    /^Save an editor role\n\n\[Done in Brindlewick: Created block "Editor" .+\n\n.+Do not make them again/,
  )
  const { toolCalls } = (await open(stage)).messages[1]
  assert.deepEqual(
    toolCalls.map(({ name }) => name),
    ['create_block', 'list_folders'],
  )
})

test('a change that was made is told as done, also where the chat can’t be written at that moment', async (t) => {
  const stage = await openChat(t)
  const db = getDb()
  db.exec(`CREATE TEMP TRIGGER held BEFORE UPDATE OF tool_calls ON chat_messages
    BEGIN SELECT raise(FAIL, 'database is locked'); END`)
  stage.server.play({ says: [createEditor] }, 'Saved.')
  await send(stage, 'Save an editor role', async (event) => {
    await decide(stage, 'allow')(event)
    if (event.type === 'tool' && event.call) db.exec('DROP TRIGGER held')
  })
  assert.match(stage.server.requests[1]?.body.messages.at(-1).content, /"name": "Editor"/)
  assert.equal((await open(stage)).messages[1]?.toolCalls.length, 1)
})

test('stopping ends a change of many items where it is', async (t) => {
  const stage = await openChat(t)
  const ids = Array.from({ length: 100 }, () => createBlock(NEW_BLOCK).id)
  const { id: folderId } = createFolder({ name: 'Texts', parentId: null })
  const input = { itemType: 'block', ids, folderId }
  stage.server.play({ says: [{ call: 'move_items_to_folder', input }] })
  const reading = new AbortController()
  const stopAtWork = async (event: ChatStreamEvent) => {
    await decide(stage, 'allow')(event)
    if (event.type === 'tool') reading.abort()
  }
  await send(stage, 'File them', stopAtWork, { signal: reading.signal })
  while ((await open(stage)).messages[1].toolCalls.length === 0) await setTimeout(5)
  const moved = getBlocks().filter((block) => block.folderId === folderId).length
  assert.ok(moved < ids.length)
  const [{ label }] = (await open(stage)).messages[1].toolCalls
  if (moved > 0)
    assert.match(label, new RegExp(`^Moved ${moved} blocks?, ${100 - moved} not moved$`))
})

test('a chat has one reply at a time, and the next message waits for a stopped one', async (t) => {
  const stage = await openChat(t)
  const { api, server, chat } = stage
  server.play({ says: ['Endless'], ends: 'never' }, 'Next.')
  const reading = new AbortController()
  let started = () => {}
  const hasStarted = new Promise<void>((resolve) => {
    started = resolve
  })
  const first = send(stage, 'One', ({ type }) => type === 'delta' && started(), {
    signal: reading.signal,
  })
  await hasStarted
  const message = { content: 'Two' }
  const second = await api.call('renderer', `POST /chats/${chat.id}/messages`, message)
  assert.equal(second.status, 409)
  assert.equal((await open(stage)).messages.length, 2)

  reading.abort()
  await first
  await send(stage, 'Three')
  const { messages } = await open(stage)
  assert.deepEqual(
    messages.map(({ content, status }) => [content, status]),
    [
      ['One', 'complete'],
      ['Endless', 'stopped'],
      ['Three', 'complete'],
      ['Next.', 'complete'],
    ],
  )
})

test('a long chat with a provider goes on without its beginning', async (t) => {
  const stage = await openChat(t)
  const { aiInstructions } = getSettings()
  const limits = { cloudContextTokens: 20_000, cloudReplyTokens: 2000 }
  const chatLimits = { ...aiInstructions.chatLimits, ...limits }
  updateSettings({ aiInstructions: { ...aiInstructions, chatLimits } })
  for (const name of ['One', 'Two', 'Three', 'Four', 'Five']) {
    const events = await send(stage, `${name} ${'long '.repeat(2400)}`)
    assert.equal(events.at(-1)?.type, 'done')
  }
  const sent = JSON.stringify(stage.server.requests.at(-1)?.body.messages)
  assert.ok(sent.includes('Five long') && !sent.includes('One long'))
})

test('what a server says about its room is believed, and the reply is asked for again', async (t) => {
  const stage = await openChat(t)
  for (const name of ['One', 'Two', 'Three']) await send(stage, `${name} ${'long '.repeat(1200)}`)
  const sent = () => JSON.stringify(stage.server.requests.at(-1)?.body.messages)
  const message = "This model's maximum context length is 4096 tokens."
  stage.server.play({ status: 400, message }, 'Fourth answer.')
  const events = await send(stage, 'Four')
  assert.partialDeepStrictEqual(events.at(-1), { type: 'done', omittedMessages: 4 })
  assert.ok(sent().includes('Three long') && !sent().includes('Two long'))

  const asked = stage.server.requests.length
  await send(stage, 'Five')
  assert.equal(stage.server.requests.length, asked + 1)
  stage.server.play({ status: 400, message }, { status: 400, message })
  const failed = (await send(stage, 'Six')).at(-1)
  assert.ok(failed?.type === 'error' && failed.message.startsWith('This message is too long'))
})

test('the local model folds the beginning of a long chat into a summary, and goes on with it', async (t) => {
  const api = await openTestApi(t)
  const server = await startModelServer()
  t.after(() => server.close())
  const lease = { baseUrl: server.address, token: '', model: 'small' }
  setLocalModel({
    ...localModel(),
    installed: () => ({ name: 'small', contextSize: 8192, toolLevel: 'small' }),
    check() {},
    acquire: async () => ({ ...lease, release() {}, stoppedUnexpectedly: () => false }),
  })
  t.after(() => setLocalModel(null))
  const { body: chat } = await api.call<ChatSummary>('renderer', 'POST /chats', {
    provider: 'local',
  })
  const stage = { api, server, chat }
  const isSummarizing = ({ type }: ChatStreamEvent) => type === 'status'
  const long = (name: string) => `${name} ${'long '.repeat(1200)}`
  for (const name of ['One', 'Two', 'Three', 'Four']) {
    assert.equal((await send(stage, long(name))).some(isSummarizing), false)
  }
  // Half a summary is none.
  const reading = new AbortController()
  server.play({ says: ['They'], ends: 'never' })
  const stopSummary = async (event: ChatStreamEvent) => {
    if (!isSummarizing(event)) return
    await setTimeout(100) // for its first word to come
    reading.abort()
  }
  await send(stage, long('Five'), stopSummary, { signal: reading.signal })
  assert.equal((await open(stage)).earlierSummary, null)

  server.play('They spoke of One.', 'Fifth answer.')
  assert.equal((await send(stage, long('Five'))).some(isSummarizing), true)
  assert.equal(listAiRuns().at(-1)?.inputTokens, 24, 'the summary counts too')

  const sent = () => server.requests.at(-1)!.body.messages
  const { earlierSummary, messages } = await open(stage)
  assert.equal(earlierSummary?.text, 'They spoke of One.')
  const through = messages.findIndex(({ id }) => id === earlierSummary?.throughMessageId)
  assert.match(sent()[0].content, /They spoke of One\.$/)
  assert.equal(sent()[1].content, messages[through + 1]?.content)
  // A damaged one must not stand for what it covered.
  getDb().exec("UPDATE chat_conversations SET summary = substr(summary, 1, 20) || 'AAAA'")
  assert.equal((await open(stage)).earlierSummary, null)
})

test('a reply is kept while it is written, and its end as soon as the disk has room', async (t) => {
  const stage = await openChat(t)
  const rest = Promise.withResolvers<void>()
  stage.server.play({ says: ['Half', { wait: rest.promise }, ' of it.'.repeat(20_000)] })
  const db = getDb()
  const answer = send(stage, 'Hello', async (event) => {
    if (event.type !== 'delta' || event.text !== 'Half') return
    const { messages } = await open(stage)
    assert.partialDeepStrictEqual(messages.at(-1), { content: 'Half', status: 'stopped' })
    const pages = db.prepare('PRAGMA page_count').get()?.page_count
    db.exec(`PRAGMA max_page_count = ${pages}`)
    rest.resolve()
  })
  assert.deepEqual((await answer).at(-1), {
    type: 'error',
    status: 507,
    message: 'The disk is full. Make some room on it, then try again.',
  })
  db.exec('PRAGMA max_page_count = 1000000')
  const { messages } = await open(stage)
  assert.equal(messages.at(-1)?.status, 'complete')
  assert.match(messages.at(-1)?.content ?? '', /^Half of it.* of it\.$/)
})

test('a reply that only the disk had no room for is there at the next try, and isn’t paid for twice', async (t) => {
  const stage = await openChat(t)
  const db = getDb()
  stage.server.play('Too much. '.repeat(20_000))
  const [start] = await send(stage, 'Hello', ({ type }) => {
    if (type !== 'start') return
    const pages = db.prepare('PRAGMA page_count').get()?.page_count
    db.exec(`PRAGMA max_page_count = ${pages}`)
  })
  db.exec('PRAGMA max_page_count = 1000000')
  assert.ok(start?.type === 'start')
  const retry = `POST /chats/${stage.chat.id}/messages/${start.messageId}/retry`
  const { message } = await stage.api.call('renderer', retry, {})
  assert.equal(message, 'This reply finished, so there is nothing to try again.')
  assert.equal(stage.server.requests.length, 1)
  assert.match((await open(stage)).messages.at(-1)?.content ?? '', /^Too much. .* Too much. $/)
})

test('messages stay in their order when the clock is put back', async (t) => {
  const stage = await openChat(t)
  await send(stage, 'One')
  getDb().exec("UPDATE chat_messages SET created_at = '2099-01-01T00:00:00.000Z'")
  await send(stage, 'Two')
  const contents = (await open(stage)).messages.map(({ content }) => content)
  assert.deepEqual(contents, ['One', 'OK', 'Two', 'OK'])
})

test('a card is answered from its own chat only', async (t) => {
  const stage = await openChat(t)
  const { body: other } = await stage.api.call<ChatSummary>('renderer', 'POST /chats', CHAT)
  stage.server.play({ says: [createEditor] }, 'Done.')
  await send(stage, 'Make a block', async (event) => {
    if (event.type !== 'approval') return
    const path = `POST /chats/${other.id}/approvals/${event.approvalId}`
    assert.equal((await stage.api.call('renderer', path, { decision: 'allow' })).status, 409)
    assert.deepEqual(getBlocks(), [])
    await decide(stage, 'allow')(event)
  })
  assert.equal(getBlocks().length, 1)
})

for (const route of ['DELETE /chats/:id', 'DELETE /chats']) {
  test(`a change that waits is not made once its chat is gone: ${route}`, async (t) => {
    const stage = await openChat(t)
    stage.server.play({ says: [createEditor] }, { says: [createEditor] }, 'Done.')
    const events = await send(stage, 'Make a block', async ({ type }) => {
      if (type === 'approval') await stage.api.call('renderer', route.replace(':id', stage.chat.id))
    })
    assert.deepEqual(getBlocks(), [])
    // Nobody is asked about the next one.
    assert.equal(events.filter(({ type }) => type === 'approval').length, 1)
  })
}

test('a chat follows its skill', async (t) => {
  const stage = await openChat(t)
  const text = { description: '', tags: [], saveMode: 'static' as const }
  const { id } = createPrompt({
    ...text,
    name: 'Pirate',
    format: 'markdown',
    staticText: 'Talk like a pirate.',
  })
  const follow = (skillId: string) =>
    stage.api.call('renderer', `PATCH /chats/${stage.chat.id}`, { skillId })
  await follow(id)
  await send(stage, 'Hi')
  const [{ content }] = stage.server.requests[0].body.messages
  assert.match(content, /\nTalk like a pirate\.$/)
  await follow('builtin:buildPrompt')
  await send(stage, 'Hi')
  const { text: ownText } = aiInstructionDefaultFor('chatSkill.buildPrompt', 'default')
  assert.ok(stage.server.requests[1].body.messages[0].content.endsWith(ownText.trim()))

  createVariable({ name: 'language', value: 'French', runtime: true, hasDefault: true })
  const translate = createPrompt({
    ...text,
    name: 'Translate',
    description: 'Translates.',
    kind: 'skill',
    skill: { name: 'translate' },
    staticText: 'Translate into {{language}}, {{tone}}.',
  })
  await follow(translate.id)
  await send(stage, 'Good morning')
  assert.match(stage.server.requests[2].body.messages[0].content, /into French, \{\{tone\}\}\.$/m)

  const unfinished = createPrompt({ ...text, name: 'Pdf', kind: 'skill', staticText: 'Read it.' })
  assert.match((await follow(unfinished.id)).message ?? '', /^This Skill can't be used yet: \S/)
})

test('a chat is named after its first message', async (t) => {
  const stage = await openChat(t)
  const create = async () =>
    (await stage.api.call<ChatSummary>('renderer', 'POST /chats', CHAT)).body
  for (const [message, title] of [
    ['/build-a-prompt Plan a trip', 'Plan a trip'],
    ['/etc/hosts looks odd', '/etc/hosts looks odd'],
  ] as const) {
    const chat = await create()
    const skill = { skillId: 'builtin:buildPrompt' }
    await stage.api.call('renderer', `PATCH /chats/${chat.id}`, skill)
    await send({ ...stage, chat }, message)
    await send({ ...stage, chat }, 'Shorter')
    assert.equal((await open({ ...stage, chat })).title, title)
  }

  const other = await create()
  const ran = {
    content: '### TASK ###\nAnswer Jonas.\n\n### ROLE: Us ###\nWe',
    promptId: randomUUID(),
  }
  await stage.api.call('renderer', `POST /chats/${other.id}/messages`, ran)
  assert.equal((await open({ ...stage, chat: other })).title, 'Answer Jonas. We')
})

test('a model that refuses tools is asked once more without them', async (t) => {
  const stage = await openChat(t)
  const refusal = { status: 400, message: 'this model does not support tools' }
  stage.server.play(refusal, 'Hello.', { says: ['Half'], ends: 'dropped' })
  const events = await send(stage, 'Hi')
  assert.equal(events.at(-1)?.type, 'done')
  const [withTools, without] = stage.server.requests
  assert.ok(withTools.body.tools.length > 0)
  assert.equal(without.body.tools, undefined)

  const failed = await send(stage, 'Hi again')
  assert.equal(failed.at(-1)?.type, 'error')
  const { messages } = await open(stage)
  assert.partialDeepStrictEqual(messages[3], { content: 'Half', status: 'failed' })
  assert.match(messages[3].error ?? '', /^The connection to/)
})

const LOADING = { call: 'load_tools', input: { names: ['copy_block'] } }
const badCall = { status: 400, message: 'Bad tool call' }
for (const [what, answers] of [
  ['that speaks of no tools', [{ status: 400, message: 'No such model' }]],
  ['after its first words', [{ says: ['Let me see.', LOADING] }, badCall]],
  ['after a change', [{ says: [createEditor] }, badCall]],
] as [string, ModelAnswer[]][]) {
  test(`a refusal ${what} is not tried again, which would be paid for twice`, async (t) => {
    const stage = await openChat(t)
    stage.server.play(...answers)
    const events = await send(stage, 'Hi', decide(stage, 'allow'))
    assert.equal(events.at(-1)?.type, 'error')
    assert.equal(stage.server.requests.length, answers.length)
  })
}

test('what can’t be answered is refused before anything is stored', async (t) => {
  const api = await openTestApi(t)
  const call = (route: string, body?: object) => api.call<OpenedChat>('renderer', route, body)
  const { body: chat } = await call('POST /chats', {})
  const message = { content: 'Hi' }
  const { id: skillId } = createPrompt({
    name: 'Book',
    description: '',
    tags: [],
    saveMode: 'static',
    format: 'markdown',
    staticText: 'x'.repeat(20_001),
  })
  for (const [route, body, status, text] of [
    [
      `POST /chats/${chat.id}/messages`,
      message,
      400,
      'Set up an AI provider first: download the local model, or add an API key, in Settings → AI & connected apps.',
    ],
    ['POST /chats/none/messages', message, 404, 'Chat not found'],
    [`POST /chats/${chat.id}/messages`, { content: ' \n' }, 400, 'content: Required'],
    [`PATCH /chats/${chat.id}`, {}, 400, '(body): Nothing to change'],
    [
      'POST /chats',
      { provider: 'google' },
      409,
      'Set up Google Gemini in Settings → AI & connected apps first.',
    ],
    [
      'POST /chats',
      { skillId: 'none' },
      400,
      'Only a Skill or a document can be a chat skill, and this one is not in your library.',
    ],
    [
      `PATCH /chats/${chat.id}`,
      { skillId },
      400,
      'This skill is too long for a chat: keep it under 20,000 characters.',
    ],
  ] as const) {
    assert.partialDeepStrictEqual(await call(route, body), { status, message: text }, route)
  }
  await setUpTestProviders(t)
  const { aiInstructions } = getSettings()
  const limits = { cloudContextTokens: 20_000, cloudReplyTokens: 2000 }
  const chatLimits = { ...aiInstructions.chatLimits, ...limits }
  updateSettings({ aiInstructions: { ...aiInstructions, chatLimits } })
  assert.partialDeepStrictEqual(
    await call(`POST /chats/${chat.id}/messages`, { content: 'long '.repeat(19_000) }),
    { status: 400, message: 'This message is too long to send. Shorten it and try again.' },
  )
  // A skill that has grown since it was chosen is named as the reason.
  updatePrompt(skillId, { staticText: 'Short' })
  await call(`PATCH /chats/${chat.id}`, { skillId })
  updatePrompt(skillId, { staticText: 'long '.repeat(19_000) })
  assert.match((await call(`POST /chats/${chat.id}/messages`, message)).message!, /^The skill of/)
  await call(`PATCH /chats/${chat.id}`, { skillId: null })
  t.mock.method(console, 'error', () => {})
  getDb().exec(`CREATE TEMP TRIGGER held BEFORE INSERT ON ai_runs
    BEGIN SELECT raise(FAIL, 'database is locked'); END`)
  assert.equal((await call(`POST /chats/${chat.id}/messages`, message)).status, 500)
  assert.deepEqual((await call(`GET /chats/${chat.id}`)).body.messages, [])
})

test('chats are encrypted, and a damaged one takes no other with it', async (t) => {
  const stage = await openChat(t)
  const search = { call: 'search', input: { query: 'Secret' } }
  stage.server.play({ says: ['Secret.', search] }, { status: 400, message: 'Secret reason' })
  await send(stage, 'Secret plans')
  assert.equal((await open(stage)).messages[1].toolCalls.length, 1)
  const rows = getDb().prepare('SELECT * FROM chat_conversations, chat_messages').all()
  assert.doesNotMatch(JSON.stringify(rows), /Secret/)
  getDb().exec("UPDATE chat_conversations SET title = substr(title, 1, 20) || 'AAAA'")
  await stage.api.call('renderer', 'POST /chats', { skillId: 'builtin:buildPrompt' })
  const { body } = await stage.api.call<ChatSummary[]>('renderer', 'GET /chats')
  assert.deepEqual(
    body.map(({ title, messageCount }) => [title, messageCount]),
    [
      ['', 0],
      ['', 2],
    ],
  )
  assert.deepEqual((await stage.api.call('renderer', 'DELETE /chats')).body, { deleted: 2 })
})

test('a chat may do in the library what AI apps may, and is none of them', async (t) => {
  const stage = await openChat(t)
  const toolsSent = () => {
    const { tools } = stage.server.requests.at(-1)!.body
    return tools.map(({ function: { name } }: { function: { name: string } }) => name)
  }
  stage.server.play({ says: [{ call: 'search', input: { query: 'x' } }] }, 'Nothing there.')
  await send(stage, 'Find x')
  const core = toolsSent()
  assert.equal(core.at(-1), 'load_tools')
  assert.ok(!core.includes('copy_block'))
  const { body } = await stage.api.call<unknown[]>('renderer', 'GET /notifications')
  assert.doesNotMatch(JSON.stringify(body), /AI app/)

  for (const name of ['copy_block', 'delete_block']) {
    stage.server.play({ says: [{ call: 'load_tools', input: { names: [name] } }] }, 'Ready.')
    await send(stage, 'Load it')
  }
  await send(stage, 'Thanks')
  assert.deepEqual(toolsSent(), [...core, 'copy_block', 'delete_block'])
  updateSettings({ externalAccess: 'off' })
  await send(stage, 'Find y')
  assert.deepEqual(toolsSent(), ['search_guides'])
})
